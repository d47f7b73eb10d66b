import type { ChatBlock, FileBlock, TimelineSegment, TurnTimelineEntry } from './chat.ts';

/** Stands for the answer of a cloud turn that failed before it had any. The cloud doesn't store the cause. */
export const UNKNOWN_FAILURE_TEXT = '对话异常结束';

/** Adds the whole text so far. It updates the latest segment of its kind if one text begins with the other. */
export function pushSnapshotSegment(
  timeline: readonly TurnTimelineEntry[] = [],
  kind: TimelineSegment['kind'],
  text: string,
): TurnTimelineEntry[] {
  const index = timeline.findLastIndex((entry) => entry.kind === kind);
  const latest = timeline[index];
  const isContinued = latest?.kind === kind && (text.startsWith(latest.text) || latest.text.startsWith(text));
  if (isContinued) return timeline.with(index, { ...latest, text });
  return [...timeline, { kind, key: `${kind}-${timeline.length}`, text }];
}

export function upsertFileBlocks(existing: readonly ChatBlock[], incoming: readonly ChatBlock[]): FileBlock[] {
  const files = existing.filter((block) => block.type === 'file');
  for (const file of incoming) {
    if (file.type !== 'file') continue;
    const key = fileKey(file);
    const index = key ? files.findIndex((known) => fileKey(known) === key) : -1;
    files[index < 0 ? files.length : index] = file;
  }
  return files;
}

function fileKey(file: FileBlock): string | undefined {
  return file.fileId ?? file.url ?? file.name;
}
