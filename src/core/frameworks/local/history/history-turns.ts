import { runKeyFromMessageId } from '#shared/chat/message-order';
import { type Fields, textOf } from '#shared/lib/fields';
import { toMillis } from '../records/records.ts';

/** The start time of a turn in milliseconds, with its run key. */
export interface TurnWindow {
  rid: string;
  at: number;
}

export function recordTime(record: Fields): number | undefined {
  return toMillis(record.createdAt ?? record.timestamp);
}

export function recordRunKey(record: Fields): string | undefined {
  return runKeyFromMessageId(textOf(record.id));
}

/** Returns the earliest time of each run key, in chronological order. */
export function collectWireTurnWindows(records: readonly Fields[]): TurnWindow[] {
  const starts = new Map<string, number>();
  for (const record of records) {
    const rid = record.role === 'user' ? recordRunKey(record) : undefined;
    const at = recordTime(record);
    if (rid !== undefined && at !== undefined) starts.set(rid, Math.min(at, starts.get(rid) ?? at));
  }
  return [...starts].map(([rid, at]) => ({ rid, at })).sort((a, b) => a.at - b.at);
}

/** Returns the run key of the turn that was active when a file was created, or undefined if the record needn't move. */
export function resolveProductTurnRid(record: Fields, windows: readonly TurnWindow[]): string | undefined {
  const at = recordTime(record);
  if (record.role === 'user' || record.event_type !== 'chat.file' || at === undefined) return undefined;
  const rid = windows.findLast((window) => window.at <= at)?.rid;
  const own = recordRunKey(record);
  return own === rid || own?.startsWith('cron-') ? undefined : rid;
}
