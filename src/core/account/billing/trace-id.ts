const TRACE_CORE_MAX_LEN = 128;

/** The trace id shared by a turn's reports and model calls. It starts with the conversation id. */
export function billingTraceId(conversationId: string, interactionId: string): string {
  const short = interactionId.replaceAll('-', '').slice(0, 12);
  const room = TRACE_CORE_MAX_LEN - short.length - 1;
  return `${conversationId.slice(0, room)}&${short}`;
}
