/*
 * Builds the list that shows a team's turn in order of time. Stored responses, the current run,
 * members' activities and live compaction marks each become items with an `at`, and one sort at
 * the end settles their order, so a wrong time is a wrong place. An answer is cut at its tool
 * calls and each piece is dated from the call after it, because texts have no time of their own.
 * Activities are made from messages by `memberActivitiesOf`, and `mergeActivities` can add live
 * events to them without repeats.
 */
import type { BlockOf, ChatMessage, CompactionMark, CompactStats, TurnTimelineEntry } from '#shared/chat/chat';
import { stripWhitespace } from './message-content.ts';
import { answerText, isNonBlank } from './messages.ts';
import type { ChatRun, ChatRunTool } from './run.ts';
import { buildTurnTimeline, mergeToolBlock, UNKNOWN_TOOL } from './turn-tools.ts';
import type { ChatTurn } from './turns.ts';

/**
 * Key of the live answer's concluding speech. `leadSpeeches` also compares against it to tell the
 * live answer from a stored one, so no message id may equal it.
 */
export const LIVE_OUTPUT_KEY = 'live-output';

export type TeamTimelineItem = { key: string; at: number } & (
  | { kind: 'speech'; text: string; thinking?: string }
  | { kind: 'tool'; tool: ChatRunTool }
  | { kind: 'member'; text: string; memberId: string }
  | { kind: 'compact'; stats?: CompactStats; mark?: CompactionMark }
);

export interface MemberActivity {
  id: string;
  kind: string;
  summary: string;
  /**
   * A missing time counts as 0, so the activity sorts first and falls outside any window with a
   * positive `from`.
   */
  timestamp?: number;
  fromMemberId: string;
}

/** The period of one turn. `from` is inclusive and `before` exclusive. */
export interface MemberWindow {
  from?: number;
  before?: number;
}

interface TeamCompactions {
  /** Whether to include the compactions recorded in the turn's messages. */
  history?: boolean;
  /**
   * Marks of compactions to show besides the recorded ones. A mark without a time is placed at
   * `now`.
   */
  live?: readonly CompactionMark[];
}

/** Orders items that have the same time. A speech comes last because it concludes the work before it. */
const KIND_ORDER: Record<TeamTimelineItem['kind'], number> = { compact: 0, tool: 1, member: 2, speech: 3 };

/** Merges the lead's answers and tool calls with the members' replies, ordered by time. */
export function buildTeamTimeline(
  turn: ChatTurn,
  run?: ChatRun,
  activities: readonly MemberActivity[] = [],
  window: MemberWindow = {},
  { history = false, live = [] }: TeamCompactions = {},
  now = Date.now(),
): TeamTimelineItem[] {
  const items = storedItems(turn, history);
  if (run) {
    // Where thinking is kept by bubble, the one after `lastBubbleSeq` is shown: 0 leads to bubble
    // 1, and no value leads to bubble 0. If that bubble has no thinking yet, the result is empty
    // and does not fall back to `run.thinking`.
    const thinking = run.bubbleThinking ? (run.bubbleThinking[(run.lastBubbleSeq ?? -1) + 1] ?? '') : run.thinking;
    items.push(...leadSpeeches({ key: LIVE_OUTPUT_KEY, at: now, text: run.output, thinking }, run.timeline, run.tools));
  }
  for (const { id, summary, timestamp = 0, fromMemberId } of memberReplies(activities, window)) {
    items.push({ kind: 'member', key: id, at: timestamp, text: summary, memberId: fromMemberId });
  }
  for (const mark of live) items.push({ kind: 'compact', key: `compact-live-${mark.id}`, at: mark.at ?? now, mark });
  // `toSorted` is stable, so items equal in time and kind keep the order in which they were added:
  // stored ones before live ones.
  return items.toSorted((a, b) => a.at - b.at || KIND_ORDER[a.kind] - KIND_ORDER[b.kind]);
}

function storedItems(turn: ChatTurn, withCompactions: boolean): TeamTimelineItem[] {
  const items: TeamTimelineItem[] = [];
  // Holds the very objects that are in `items`, so replacing `tool` on one updates the list in
  // place. It outlives the loop over responses because a result may come in a later message than
  // its call.
  const calls = new Map<string | undefined, { tool: ChatRunTool }>();
  for (const response of turn.responses) {
    const { id, blocks, createdAt: at } = response;
    const thinking = blocks.map((block) => (block.type === 'thinking' ? block.text : '')).join('');
    const timeline = buildTurnTimeline({ id, responses: [response] });
    // Start times for `leadSpeeches`. They must follow the same rule as the tool items below, or a
    // text could land on the wrong side of its call.
    const toolCalls = blocks.flatMap((block) =>
      block.type === 'tool_use' ? [{ id: block.toolCallId, startedAt: block.startedAt ?? at }] : [],
    );
    items.push(...leadSpeeches({ key: id, at, text: answerText(response), thinking }, timeline, toolCalls));
    for (const block of blocks) {
      if (block.type === 'tool_use' || block.type === 'tool_result') {
        // Blocks without an id are never put in the map, so this finds nothing for them and each
        // becomes an item of its own.
        const known = calls.get(block.toolCallId);
        if (known) {
          // The item keeps its key and time, so a call stays where it began when its result
          // arrives.
          known.tool = mergeToolBlock(known.tool, block, at);
          continue;
        }
        // A result whose call is not known has no start time and takes that of its message.
        const startedAt = (block.type === 'tool_use' ? block.startedAt : undefined) ?? at;
        const tool = newTool(block.toolCallId || `tool-${items.length}-${at}`, block, startedAt);
        const item = { kind: 'tool' as const, key: block.toolCallId || `tool-${items.length}`, at: startedAt, tool };
        if (block.toolCallId) calls.set(block.toolCallId, item);
        items.push(item);
      } else if (withCompactions && block.type === 'text' && block.trace === 'compact') {
        const stats = block.compactStats;
        // A compaction with a member's name is not the lead's own and is left out.
        if (!stats?.memberName) items.push({ kind: 'compact', key: `compact-h-${id}-${items.length}`, at, stats });
      }
    }
  }
  return items;
}

/**
 * Starts from a bare tool and passes the block through `mergeToolBlock`, the same way as later
 * blocks of the call. Without a status from the block it begins as running.
 */
function newTool(id: string, block: BlockOf<'tool_use' | 'tool_result'>, at: number): ChatRunTool {
  const tool: ChatRunTool = {
    id,
    name: block.toolName || UNKNOWN_TOOL,
    status: block.toolStatus ?? 'running',
    startedAt: at,
    updatedAt: at,
    ...(block.isError && { isError: true }),
  };
  return mergeToolBlock(tool, block, at);
}

/**
 * Returns a list of one or none so that callers can spread it. Thinking alone is enough for a
 * speech, whose text is then blank.
 */
function speech(key: string, at: number, text: string, rawThinking: string): TeamTimelineItem[] {
  const thinking = rawThinking.trim();
  return isNonBlank(text) || thinking ? [{ kind: 'speech', key, at, text, ...(thinking && { thinking }) }] : [];
}

/**
 * A text that a call follows was written just before that call. The others are the conclusion, at the end. The thoughts of
 * a stored answer stand before its first words, and those of the live one where it goes on.
 */
function leadSpeeches(
  answer: { key: string; at: number; text: string; thinking: string },
  timeline: readonly TurnTimelineEntry[] = [],
  calls: readonly { id?: string; startedAt: number }[],
): TeamTimelineItem[] {
  const { key, at, text, thinking } = answer;
  const items: TeamTimelineItem[] = [];
  const conclusion: string[] = [];
  // The stored text entry that gets the thoughts. It stays undefined for the live answer, whose
  // thoughts go to the conclusion.
  const first = key === LIVE_OUTPUT_KEY ? undefined : timeline.find((entry) => entry.kind === 'text');
  let nextCall: number | undefined;
  // Going backwards means that `nextCall` is known before the text it dates. For text A, a call at
  // 20, a call at 40 and text B, B joins the conclusion, `nextCall` becomes 40 and then 20, and A
  // is placed at 19.
  for (const entry of timeline.toReversed()) {
    // A call without a known start keeps the time of the one after it. If there is none, the texts
    // before it stay in the conclusion.
    if (entry.kind === 'tool') nextCall = calls.find(({ id }) => id === entry.toolId)?.startedAt ?? nextCall;
    else if (entry.kind !== 'text') continue;
    else if (nextCall === undefined) conclusion.unshift(entry.text);
    else items.unshift(...speech(`${key}-${entry.key}`, nextCall - 1, entry.text, entry === first ? thinking : ''));
  }
  const texts = timeline.map((entry) => (entry.kind === 'text' ? entry.text : ''));
  // A final text may have replaced what was streamed.
  const isWhole = items.length > 0 && stripWhitespace(texts.join('')) === stripWhitespace(text);
  // Cutting would lose or repeat words here, so the answer remains one speech at its own time.
  // Whitespace is ignored in the comparison because joining the segments does not restore the
  // breaks between them.
  if (!isWhole) return speech(key, at, text, thinking);
  // The conclusion has the plain key and the answer's own time. If any text stands before a call,
  // the first one does too, so a stored answer's thoughts have already been placed and must not be
  // repeated.
  return [...items, ...speech(key, at, conclusion.join('\n\n'), first ? '' : thinking)];
}

/**
 * Tool activities are dropped, so the timeline shows what members said and not which tools they
 * called.
 */
function memberReplies(activities: readonly MemberActivity[], { from = -Infinity, before = Infinity }: MemberWindow) {
  return activities.filter(
    ({ kind, summary, timestamp = 0 }) =>
      kind === 'message' && isNonBlank(summary) && timestamp >= from && timestamp < before,
  );
}

/** Returns what the members of a team said and which tools they called. A call's summary is the tool's name. */
export function memberActivitiesOf(messages: readonly ChatMessage[]): MemberActivity[] {
  return messages.flatMap((message) => {
    const { id, memberName, memberTool, createdAt, blocks } = message;
    // Messages without a member's name belong to the lead or the user.
    if (!memberName) return [];
    const common = { timestamp: createdAt, fromMemberId: memberName };
    if (!memberTool) return [{ ...common, id, kind: 'message', summary: answerText(message) }];
    // One message may hold several calls, so the block's index is added to keep their ids apart.
    return blocks.flatMap((block, index) =>
      block.type === 'tool_use'
        ? [{ ...common, id: `${id}-${index}`, kind: 'tool', summary: block.toolName ?? '' }]
        : [],
    );
  });
}

/** Team events repeat what the stored messages hold, so each stored activity stands in for one equal event. */
export function mergeActivities(stored: readonly MemberActivity[], live: readonly MemberActivity[]): MemberActivity[] {
  const keyOf = ({ fromMemberId, kind, summary }: MemberActivity) => `${fromMemberId} ${kind} ${summary.trim()}`;
  // Counts instead of a set, because a member may say the same thing twice. With two equal
  // activities stored and three live, the counts seen are 2, 1 and 0, and the third is added.
  const unmatched = new Map<string, number>();
  for (const key of stored.map(keyOf)) unmatched.set(key, (unmatched.get(key) ?? 0) + 1);
  const byTime = (a: MemberActivity, b: MemberActivity) => (a.timestamp ?? 0) - (b.timestamp ?? 0);
  // Sorting first lets the stored activities absorb the earliest repeats, so what remains is the
  // latest.
  const added = live.toSorted(byTime).filter((activity) => {
    const count = unmatched.get(keyOf(activity)) ?? 0;
    unmatched.set(keyOf(activity), count - 1);
    return count <= 0;
  });
  return [...stored, ...added].toSorted(byTime);
}
