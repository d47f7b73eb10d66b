import { type Fields, textOf } from '#shared/lib/fields';
import { STOPPED_TOOL_TEXT, extractHistoryToolBlocks } from '../history/history-blocks.ts';
import { recordRunKey, recordTime } from '../history/history-turns.ts';
import type { Restriction } from './open-runs.ts';

/** The agent may store whole seconds, and takes a moment to apply another profile. */
const TOLERANCE_MS = 1000;

/**
 * "permission" if another turn's stricter profile stopped the run before any of its tools ran, "permission-midway" if a
 * tool may have run, "other" if the profile had nothing to do with it, and "not-recorded" if the agent knows nothing of
 * the run: it has refused it, for example because the conversation was busy, or is still storing it.
 */
export type StopCause = 'permission' | 'permission-midway' | 'other' | 'not-recorded';

/** Reads from the agent's records of a conversation why its failed run stopped. */
export function stopCause(records: readonly Fields[], runId: string, restriction: Restriction | undefined): StopCause {
  const own = records.filter((record) => [runId, `cron-${runId}`].includes(recordRunKey(record) ?? ''));
  if (own.length === 0) return 'not-recorded';
  if (!restriction) return 'other';
  // Without its beginning, the rest says nothing about the first tools.
  if (!own.some(({ role }) => role === 'user')) return 'permission-midway';

  const calls = new Map<string | undefined, number>();
  const ran = new Set<string | undefined>();
  const stopped = new Set<string | undefined>();
  for (const record of own) {
    for (const block of extractHistoryToolBlocks(record)) {
      const id = textOf(block.toolCallId) ?? block.toolName;
      if (block.type === 'tool_use') calls.set(id, recordTime(record) ?? 0);
      else (block.toolOutput === STOPPED_TOOL_TEXT ? stopped : ran).add(id);
    }
  }
  const { from, until } = restriction;
  const wasRestricted = (at: number) => at >= from - TOLERANCE_MS && at <= (until ?? Infinity) + TOLERANCE_MS;
  const denied = [...calls].filter(([id, at]) => !ran.has(id) && wasRestricted(at));
  if (denied.length === 0) return 'other';
  // A call without any result may have been running when the agent died.
  const isUntouched = denied.length === calls.size && denied.every(([id]) => stopped.has(id));
  return isUntouched ? 'permission' : 'permission-midway';
}
