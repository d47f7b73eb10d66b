import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { TODO_TOOL, todosOfCall } from '#shared/chat/todo-list';
import { restoreVisibleUserBlocks } from '#shared/chat/user-context';
import type { Fields } from '#shared/lib/fields';
import { extractBlocks, extractText } from '../records/records.ts';
import { extractHistoryFileBlocks, recordBlocks } from './history-blocks.ts';
import { collectWireTurnWindows, recordRunKey, recordTime, resolveProductTurnRid } from './history-turns.ts';

interface StoredTurn {
  runKey: string;
  question?: Fields;
  blocks: ChatBlock[];
  endedAt: number;
  /** The terminal record, if the turn has ended. */
  end?: Fields;
}

/** Builds messages from the records of complete turns, given oldest first. */
export function historyMessages(conversationId: string, records: readonly Fields[]): ChatMessage[] {
  const turns = collectTurns(records);
  return turns.flatMap((turn, index) => [
    ...questionMessage(conversationId, turn),
    ...answerMessages(conversationId, turn, index === turns.length - 1),
  ]);
}

function collectTurns(records: readonly Fields[]): StoredTurn[] {
  const windows = collectWireTurnWindows(records);
  const turns = new Map<string, StoredTurn>();
  let current = '';
  for (const record of records) {
    current = recordRunKey(record) ?? current;
    const runKey = resolveProductTurnRid(record, windows) ?? current;
    const turn: StoredTurn = turns.get(runKey) ?? { runKey, blocks: [], endedAt: 0 };
    turns.set(runKey, turn);
    turn.endedAt = Math.max(turn.endedAt, recordTime(record) ?? 0);
    if (record.role === 'user') turn.question = record;
    else if (isEnd(record)) turn.end = record;
    else turn.blocks.push(...recordBlocks(record), ...extractHistoryFileBlocks(record));
  }
  return [...turns.values()];
}

function isEnd(record: Fields): boolean {
  return ['chat.final', 'chat.error', 'chat.aborted'].includes(String(record.event_type));
}

function questionMessage(conversationId: string, { runKey, question }: StoredTurn): ChatMessage[] {
  if (!question) return [];
  return [
    {
      id: `${runKey}:user`,
      conversationId,
      role: 'user',
      blocks: restoreVisibleUserBlocks(extractBlocks(question.content ?? question.message)),
      createdAt: recordTime(question) ?? 0,
    },
  ];
}

function answerMessages(conversationId: string, turn: StoredTurn, isLast: boolean): ChatMessage[] {
  const { runKey, end, endedAt } = turn;
  const message = { conversationId, role: 'assistant' as const, createdAt: endedAt };
  const id = `${runKey}:assistant`;
  const blocks = [...turn.blocks, ...todoSnapshot(turn.blocks)];
  if (end?.event_type === 'chat.error') {
    // The error is a separate message, so it doesn't mix with the partial answer.
    const text = extractText(end.content) || '生成失败';
    const error: ChatMessage = {
      ...message,
      id: blocks.length > 0 ? `${id}#b-error` : id,
      blocks: [{ type: 'text', text, trace: 'error' }],
      historyError: true,
    };
    return blocks.length > 0 ? [{ ...message, id, blocks }, error] : [error];
  }
  if (end?.event_type === 'chat.aborted' || (!end && !isLast)) {
    return [{ ...message, id, blocks, historyAborted: true }];
  }
  if (blocks.length === 0) return [];
  return [end ? { ...message, id, blocks } : { ...message, id, blocks: withRunningTools(blocks), historyOpen: true }];
}

/** Returns the agent's to-do list as of the end of the turn. */
function todoSnapshot(blocks: readonly ChatBlock[]): ChatBlock[] {
  const call = blocks.findLast((block) => block.type === 'tool_use' && block.toolName === TODO_TOOL);
  const todos = todosOfCall(call?.type === 'tool_use' && call.toolInput);
  return todos.length > 0 ? [{ type: 'todo_snapshot', todos }] : [];
}

function withRunningTools(blocks: ChatBlock[]): ChatBlock[] {
  const answered = new Set(blocks.flatMap((block) => (block.type === 'tool_result' ? [block.toolCallId] : [])));
  return blocks.map((block) =>
    block.type === 'tool_use' && !answered.has(block.toolCallId) ? { ...block, toolStatus: 'running' } : block,
  );
}
