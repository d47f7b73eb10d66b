import { createHash } from 'node:crypto';
import type { BlockOf, ChatBlock, ChatMessage, HistoryView } from '#shared/chat/chat';
import { stampHandoffMessage } from '#shared/chat/handoff-stamp';
import { TODO_TOOL, todosOfCall } from '#shared/chat/todo-list';
import { UNNAMED_KEY_PREFIX } from '#shared/chat/turn-identity';
import { restoreVisibleUserBlocks } from '#shared/chat/user-context';
import { type Fields, idOf } from '#shared/lib/fields';
import { contentOf, extractBlocks } from '../records/records.ts';
import { STOPPED_TOOL_TEXT } from './history-blocks.ts';
import { collectWireTurnWindows, recordRunKey, recordTime, resolveProductTurnRid } from './history-turns.ts';
import { handoffOf, StoredTurn } from './stored-turn.ts';

export interface HistoryMapping extends HistoryView {
  /** Returns since when a running turn has been busy, which tells its end from a pause. Undefined for any other turn. */
  busySince?(runKey: string): number | undefined;
  /** The records are an older page, so all their turns are over. */
  hasNewer?: boolean;
}

type TurnState = 'finished' | 'failed' | 'stopped' | 'open';

/** Builds messages from the records of complete turns, given oldest first. */
export function mapHistoryRecords(
  conversationId: string,
  records: readonly Fields[],
  mapping: HistoryMapping,
): ChatMessage[] {
  const turns = collectTurns(records, mapping.teamTimeline === true);
  const newest = mapping.hasNewer ? undefined : (turns.findLast((turn) => turn.question) ?? turns.at(-1));
  if (newest && mapping.busySince?.(newest.runKey) !== undefined) newest.resumeAfterError();
  return turns.flatMap((turn) => [
    ...questionMessage(conversationId, turn),
    ...answerMessages(conversationId, turn, stateOf(turn, turn === newest, mapping)),
  ]);
}

function collectTurns(records: readonly Fields[], teamTimeline: boolean): StoredTurn[] {
  const windows = collectWireTurnWindows(records);
  const turns = new Map<string, StoredTurn>();
  const turnOf = (runKey: string) => {
    if (!turns.has(runKey)) turns.set(runKey, new StoredTurn(runKey, teamTimeline));
    return turns.get(runKey)!;
  };
  let current: StoredTurn | undefined;
  for (const record of records) {
    const own = recordRunKey(record);
    const produced = resolveProductTurnRid(record, windows);
    if (produced) {
      turnOf(produced).add(record);
      continue;
    }
    // The rest of a resumed turn may be stored under the id of the request that resumed it.
    const startsRun = own !== undefined && (own.startsWith('cron-') || current?.end !== undefined);
    if (!current || record.role === 'user' || (startsRun && !turns.has(own))) {
      current = turnOf(own ?? stableRecordId(record));
    }
    (turns.get(own ?? '') ?? current).add(record);
  }
  return [...turns.values()];
}

/** The same in every read, so that the window doesn't show the turn twice. */
function stableRecordId(record: Fields): string {
  const id = idOf(record.id)?.replaceAll('#', '-');
  return id ?? UNNAMED_KEY_PREFIX + createHash('sha256').update(JSON.stringify(record)).digest('hex').slice(0, 16);
}

function stateOf(turn: StoredTurn, isNewest: boolean, { busySince }: HistoryMapping): TurnState {
  const since = isNewest ? busySince?.(turn.runKey) : undefined;
  if (turn.end && turn.endedAt >= (since ?? 0)) {
    return ({ final: 'finished', error: 'failed', aborted: 'stopped' } as const)[turn.end.kind];
  }
  if (since !== undefined) return 'open';
  const blocks = turn.parts.flatMap((part) => (part.memberName ? [] : part.blocks));
  const last = blocks.findLast((block) => block.type !== 'file' && !(block.type === 'text' && block.trace));
  if (last?.type === 'tool_result' && last.isError && last.toolOutput === STOPPED_TOOL_TEXT) return 'stopped';
  const breaksOff = last ? last.type === 'tool_use' || last.type === 'thinking' : turn.parts.length === 0;
  if (!breaksOff || !turn.question) return 'finished';
  // The phone may have started the turn, in which case this process doesn't know that it is running.
  return isNewest ? 'open' : 'stopped';
}

function questionMessage(conversationId: string, { runKey, question }: StoredTurn): ChatMessage[] {
  if (!question) return [];
  return [
    {
      id: `${runKey}:user`,
      conversationId,
      role: 'user',
      blocks: restoreVisibleUserBlocks(extractBlocks(contentOf(question))),
      createdAt: recordTime(question) ?? 0,
    },
  ];
}

/** Errors and warnings are separate messages, so they don't mix with the answer. */
function answerMessages(conversationId: string, turn: StoredTurn, state: TurnState): ChatMessage[] {
  const id = `${turn.runKey}:assistant`;
  const message = { conversationId, role: 'assistant' as const, createdAt: turn.endedAt };
  const boundary = turn.parts.findIndex((part) => !part.memberName && handoffOf(part));
  const handoff = turn.parts[boundary] && handoffOf(turn.parts[boundary]);
  // The lead's first part of each phase has the id under which the window showed it live.
  const firsts = [-1, boundary].map((after) => turn.parts.find((part, index) => index > after && !part.memberName));
  const answers = turn.parts.map((part, index): ChatMessage => {
    const { at, blocks, ...member } = part;
    const answer: ChatMessage = {
      ...message,
      ...member,
      id: firsts.includes(part) ? id : `${id}#t-${index}`,
      blocks: state === 'open' ? withRunningTools(blocks) : blocks,
      ...(index < turn.parts.length - 1 && { createdAt: at }),
      ...(state === 'open' && { outcome: 'open' }),
    };
    return handoff && !part.memberName
      ? stampHandoffMessage(answer, handoff, index > boundary ? 'after' : 'before')
      : answer;
  });
  const ofLeader = answers.filter((answer) => !answer.memberName);
  const closing = ofLeader.at(-1);
  closing?.blocks.push(...todoSnapshot(ofLeader.flatMap((answer) => answer.blocks)));

  if (state === 'stopped') {
    if (closing) closing.outcome = 'aborted';
    else answers.push({ ...message, id, blocks: [], outcome: 'aborted' });
  }
  if (turn.end?.kind === 'error') {
    const blocks: ChatBlock[] = [{ type: 'text', text: turn.end.text, trace: 'error' }];
    answers.push({ ...message, id: answers.length > 0 ? `${id}#b-error` : id, blocks, outcome: 'error' });
  }
  const warnings = turn.warnings.map(({ text, at }, index): ChatMessage => ({
    ...message,
    id: `${id}#b-warning-${index}`,
    blocks: [{ type: 'text', text, trace: 'warning' }],
    createdAt: at,
    ...(state === 'open' && { outcome: 'open' }),
  }));
  return [...warnings, ...answers].sort((a, b) => a.createdAt - b.createdAt);
}

/** Returns the agent's to-do list as of the end of the turn. */
function todoSnapshot(blocks: readonly ChatBlock[]): ChatBlock[] {
  const call = blocks.findLast((block) => block.type === 'tool_use' && block.toolName === TODO_TOOL);
  const todos = todosOfCall(call?.type === 'tool_use' && call.toolInput);
  return todos.length > 0 ? [{ type: 'todo_snapshot', todos }] : [];
}

/** A result without a matching id belongs to the latest unanswered call of the same tool. */
function withRunningTools(blocks: ChatBlock[]): ChatBlock[] {
  const running: BlockOf<'tool_use'>[] = [];
  for (const block of blocks) {
    if (block.type === 'tool_use') running.push(block);
    if (block.type !== 'tool_result') continue;
    const byId = block.toolCallId ? running.findIndex((call) => call.toolCallId === block.toolCallId) : -1;
    const index = byId >= 0 ? byId : running.findLastIndex((call) => call.toolName === block.toolName);
    if (index >= 0) running.splice(index, 1);
  }
  return blocks.map((block) =>
    block.type === 'tool_use' && running.includes(block) ? { ...block, toolStatus: 'running' } : block,
  );
}
