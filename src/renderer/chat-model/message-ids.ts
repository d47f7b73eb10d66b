import { runKeyFromMessageId } from '#shared/chat/message-order';
import type { ChatRun } from './run.ts';

export function userMessageIdForRunId(runId: string): string {
  return `${runId}:user`;
}

export function assistantMessageIdForRunId(runId: string): string {
  return `${runId}:assistant`;
}

export function assistantIdForRun(run: Pick<ChatRun, 'runId' | 'userMessageId'>): string | undefined {
  const key = run.runId ?? runKeyFromMessageId(run.userMessageId);
  return key === undefined ? undefined : assistantMessageIdForRunId(key);
}

/** Returns the id of the user message that an assistant message replies to. */
export function userIdSiblingOfAssistant(assistantId: string): string | undefined {
  const key = runKeyFromMessageId(assistantId);
  return key === undefined ? undefined : userMessageIdForRunId(key);
}

/** Strips the "#" suffix that distinguishes the messages of one answer. */
export function baseMessageId(id: string): string {
  const suffix = id.indexOf('#');
  return suffix < 0 ? id : id.slice(0, suffix);
}

/** The ids under which a run's answer may be stored, without "#" suffixes. */
export function assistantIdsForRun(run: Pick<ChatRun, 'runId' | 'userMessageId' | 'syncInteractionId'>): Set<string> {
  const syncedId = run.syncInteractionId && assistantMessageIdForRunId(run.syncInteractionId);
  return new Set([assistantIdForRun(run), run.runId, syncedId].filter((id): id is string => !!id));
}

/** False for the ids that this window makes up while it doesn't know the run. */
export function isStableMessageId(id: string): boolean {
  return id.trim() !== '' && !/^(?:local-assistant|sending|unknown)-/.test(id);
}
