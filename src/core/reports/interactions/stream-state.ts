// A running turn arrives again and again as a snapshot of its whole text, and not always in order.
import { pushSnapshotSegment } from '#shared/chat/answer-parts';
import type { ChatBlock, TimelineSegment, TurnTimelineEntry } from '#shared/chat/chat';
import { defined, textOf } from '#shared/lib/fields';
import type { ReportReference } from '../turns/types.ts';
import { upsertReferences, type DisplayStreamingSlice } from './directives.ts';

type Timeline = TurnTimelineEntry[];
type Kind = TimelineSegment['kind'];

/**
 * Both texts hold the latest snapshot that was not empty. The timeline holds the same material in
 * segments, in the order in which reasoning and answer took turns.
 */
export interface SyncStreamState {
  thinking: string;
  output: string;
  timeline?: Timeline;
  references: ReportReference[];
  finalized: boolean;
}

const segmentsOf = (timeline: Timeline, kind: Kind) =>
  timeline.filter((entry): entry is TimelineSegment => entry.kind === kind);

const emittedAnswer = (timeline: Timeline) => segmentsOf(timeline, 'text').reduce((all, { text }) => all + text, '');

/**
 * The key takes the length before the addition, which is the new entry's position: a text after
 * one thinking entry becomes 'text-1'.
 */
const append = (timeline: Timeline, kind: Kind, text: string): Timeline => [
  ...timeline,
  { kind, key: `${kind}-${timeline.length}`, text },
];

export function applyThinkingSnapshot(timeline: Timeline, snapshot: string | undefined): Timeline {
  // A snapshot that the last segment already starts with is a repeated or older one, such as '想'
  // after '想一想', and changes nothing.
  if (!snapshot || segmentsOf(timeline, 'thinking').at(-1)?.text.startsWith(snapshot)) return timeline;
  return pushSnapshotSegment(timeline, 'thinking', snapshot);
}

export function applyOutputSnapshot(timeline: Timeline, snapshot: string | undefined): Timeline {
  // A snapshot has the whole answer, so it must be compared with all text segments joined, not
  // with the last one.
  const emitted = emittedAnswer(timeline);
  if (!snapshot || emitted.startsWith(snapshot)) return timeline;
  if (!emitted) return append(timeline, 'text', snapshot);
  const last = timeline.at(-1);
  // Undefined means that the snapshot does not continue the emitted text but rewrites it.
  const delta = snapshot.startsWith(emitted) ? snapshot.slice(emitted.length) : undefined;
  // Reasoning came in between, so a new segment takes just the rest: '开头，结尾' after '开头' adds
  // '，结尾'.
  if (last?.kind !== 'text') return append(timeline, 'text', delta ?? snapshot);
  return timeline.with(-1, { ...last, text: delta === undefined ? snapshot : last.text + delta });
}

export function applySyncStreamSnapshot(
  previous: Pick<SyncStreamState, 'thinking' | 'output' | 'timeline'> | undefined,
  snapshot: { thinking: string; output: string },
) {
  // Thinking goes in first, so that reasoning stands before the answer when one snapshot brings
  // both. The copy keeps the caller's timeline untouched.
  const withThinking = applyThinkingSnapshot([...(previous?.timeline ?? [])], snapshot.thinking);
  // An empty text means that the snapshot has nothing to say about it, so the earlier one stays.
  return {
    thinking: snapshot.thinking || (previous?.thinking ?? ''),
    output: snapshot.output || (previous?.output ?? ''),
    timeline: applyOutputSnapshot(withThinking, snapshot.output),
  };
}

export function mergeSyncTopicStreamState(
  previous: SyncStreamState | undefined,
  slice: DisplayStreamingSlice,
): SyncStreamState {
  return {
    ...applySyncStreamSnapshot(previous, { thinking: slice.reasoningText, output: slice.streamingText }),
    references: upsertReferences(previous?.references ?? [], slice.references),
    finalized: slice.isFinal,
  };
}

/** Rebuilds the state of a stored answer, so that a later snapshot continues it. */
export function streamStateFromBlocks(blocks: readonly ChatBlock[]): SyncStreamState | undefined {
  const timeline = blocks.find((block) => block.type === 'timeline')?.timeline ?? [];
  const thinking =
    segmentsOf(timeline, 'thinking').at(-1)?.text ||
    (blocks.findLast((block) => block.type === 'thinking')?.text ?? '');
  // Reasoning can split an answer into several segments, so the last one alone may be just its tail.
  const emitted = emittedAnswer(timeline);
  const stored = blocks.find((block) => block.type === 'text')?.text ?? '';
  // The longer text wins, because the text block and the timeline may not hold equally much.
  const output = stored.length > emitted.length ? stored : emitted;
  const references = blocks.flatMap((block) =>
    block.type === 'reference' && block.url.trim()
      ? [defined({ url: block.url.trim(), title: textOf(block.name), source: textOf(block.toolName) })]
      : [],
  );
  // Blocks without content count as no earlier state at all.
  if (!thinking && !output && references.length === 0 && timeline.length === 0) return undefined;
  return { thinking, output, references, finalized: true, ...(timeline.length > 0 && { timeline }) };
}
