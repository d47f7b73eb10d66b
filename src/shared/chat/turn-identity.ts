import { textOf } from '../lib/fields.ts';
import type { ChatMessage } from './chat.ts';
import { runKeyFromMessageId } from './message-order.ts';

/** The ids by which a record names its turn. It may lack either of them. */
export interface TurnIds {
  runId?: string;
  /** The id by which the cloud and the user's other devices know the turn. */
  syncId?: string;
}

/** Starts the key of a turn that the agent has stored without an id. */
export const UNNAMED_KEY_PREFIX = 'record-';
/** The agent stores a scheduled run under its id, with or without this prefix. */
const SCHEDULED_KEY_PREFIX = /^cron-(?=.)/;

/** `key` is what the ids of the turn's messages begin with. A message from the cloud has the sync id there. */
export function turnIds(key: string | undefined, syncInteractionId?: string): TurnIds {
  const syncId = textOf(syncInteractionId);
  const isRunId = key !== undefined && key !== syncId && !key.startsWith(UNNAMED_KEY_PREFIX);
  return { syncId, runId: isRunId ? key.replace(SCHEDULED_KEY_PREFIX, '') : undefined };
}

export function turnIdsOf({ id, syncInteractionId }: Pick<ChatMessage, 'id' | 'syncInteractionId'>): TurnIds {
  return turnIds(runKeyFromMessageId(id), syncInteractionId);
}

/** Returns undefined if the ids don't tell, because the records have no kind of id in common. */
export function isSameTurn(a: TurnIds, b: TurnIds): boolean | undefined {
  const idsOfB = [b.runId, b.syncId];
  if ([a.runId, a.syncId].some((id) => id !== undefined && idsOfB.includes(id))) return true;
  const areComparable = (a.runId && b.runId) || (a.syncId && b.syncId);
  return areComparable ? false : undefined;
}

/** Whether the messages, which are the parts of one answer, include its end. */
export function isAnswerComplete(parts: readonly ChatMessage[]): boolean {
  return parts.length > 0 && !parts.some(({ outcome }) => outcome === 'open');
}
