import { pushSnapshotSegment } from '#shared/chat/answer-parts';
import type { CompactionMark, TimelineSegment, TurnTimelineEntry } from '#shared/chat/chat';

/** Returns a new timeline with the streamed text added. */
export function pushTimelineSegment(
  timeline: readonly TurnTimelineEntry[] = [],
  kind: TimelineSegment['kind'],
  text: string,
  replace = false,
  coalesce = false,
): TurnTimelineEntry[] {
  if (replace && !coalesce) return replaceLatestSegment(timeline, kind, text);
  const last = timeline.at(-1);
  if (last?.kind !== kind) return [...timeline, newSegment(timeline, kind, text)];
  return timeline.with(-1, { ...last, text: replace ? text : last.text + text });
}

/** Adds a compaction, or updates it in the place where it began. */
export function upsertCompaction(
  timeline: readonly TurnTimelineEntry[] = [],
  mark: CompactionMark,
): TurnTimelineEntry[] {
  const index = timeline.findLastIndex(
    (entry) => entry.kind === 'compact' && entry.mark.id === mark.id && entry.mark.status === 'compressing',
  );
  if (index < 0) return [...timeline, { kind: 'compact', key: `compact-${timeline.length}`, mark }];
  return timeline.with(index, { kind: 'compact', key: timeline[index]!.key, mark });
}

/** A replacement updates the segment it repeats, even if other entries have been added since. */
function replaceLatestSegment(
  timeline: readonly TurnTimelineEntry[],
  kind: TimelineSegment['kind'],
  text: string,
): TurnTimelineEntry[] {
  const index = timeline.findLastIndex((entry) => entry.kind === kind);
  const latest = timeline[index];
  if (latest?.kind === kind && isScrambledSameText(latest.text, text)) return timeline.with(index, { ...latest, text });
  return pushSnapshotSegment(timeline, kind, text);
}

function newSegment(
  timeline: readonly TurnTimelineEntry[],
  kind: TimelineSegment['kind'],
  text: string,
): TimelineSegment {
  return { kind, key: `${kind}-${timeline.length}`, text };
}

/** Whether both have the same characters in any order, which happens when chunks arrive out of order. */
function isScrambledSameText(a: string, b: string): boolean {
  if (a.length !== b.length) return false;
  const counts = new Map<string, number>();
  for (const character of a) counts.set(character, (counts.get(character) ?? 0) + 1);
  for (const character of b) {
    const left = counts.get(character) ?? 0;
    if (left === 0) return false;
    counts.set(character, left - 1);
  }
  return true;
}
