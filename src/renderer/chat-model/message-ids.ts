import type { ChatMessage } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { isSameTurn, type TurnIds, turnIds, turnIdsOf } from '#shared/chat/turn-identity';
import type { ChatRun } from './run.ts';

export function userMessageIdForRunId(runId: string): string {
  return `${runId}:user`;
}

export function assistantMessageIdForRunId(runId: string): string {
  return `${runId}:assistant`;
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

export function turnIdsOfRun({ runId, userMessageId, syncInteractionId }: ChatRun): TurnIds {
  return turnIds(runId ?? runKeyFromMessageId(userMessageId), syncInteractionId);
}

/** Returns the parts of the turn's answer that name the turn. */
export function answerOf(turn: TurnIds, messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.filter((message) => message.role === 'assistant' && isSameTurn(turnIdsOf(message), turn));
}

/** False for the ids that this window makes up while it doesn't know the run. */
export function isStableMessageId(id: string): boolean {
  return id.trim() !== '' && !/^(?:local-assistant|sending|unknown)-/.test(id);
}
