const TRACE_CORE_MAX_LEN = 128;

/** What the reports of a turn and the model calls it makes have in common; it begins with the conversation's id. */
export function billingTraceId(conversationId: string, interactionId: string): string {
  const short = interactionId.replaceAll('-', '').slice(0, 12);
  const room = TRACE_CORE_MAX_LEN - short.length - 1;
  return `${conversationId.slice(0, room)}&${short}`;
}
