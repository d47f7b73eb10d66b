import type { BlockOf, ChatBlock, TimelineSegment, TodoItem, TurnTimelineEntry } from '#shared/chat/chat';
import { TODO_TOOL, todosOfCall } from '#shared/chat/todo-list';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { isNonBlank } from './messages.ts';
import type { ChatRun, ChatRunTool } from './run.ts';
import type { ChatTurn } from './turns.ts';

export const UNKNOWN_TOOL = '未知工具';

interface PlacedBlock {
  block: ChatBlock;
  /** Position within the whole turn, used to derive a stable id for calls that have none. */
  index: number;
  at: number;
}

function placedBlocks(turn: ChatTurn): PlacedBlock[] {
  let index = 0;
  return turn.responses.flatMap(({ blocks, createdAt }) =>
    blocks.map((block) => ({ block, index: ++index, at: createdAt })),
  );
}

function blockToolId(block: BlockOf<'tool_use' | 'tool_result'>, index: number): string {
  return block.toolCallId || `${block.toolName || 'tool'}-${index}`;
}

/** Collects a turn's tool calls from its messages. In another turn, the same id can belong to another call. */
export function turnTools(turn: ChatTurn): ChatRunTool[] {
  const tools = new Map<string, ChatRunTool>();
  for (const { block, index, at } of placedBlocks(turn)) {
    if (block.type === 'tool_use') {
      const id = blockToolId(block, index);
      const known = tools.get(id);
      tools.set(id, known ? withRepeatedCall(known, block, at) : newCall(id, block, at));
    } else if (block.type === 'tool_result') {
      const id = blockToolId(block, index);
      const call = tools.get(id) ?? openCallOf(block.toolName, tools);
      const tool: ChatRunTool = call ?? {
        id,
        name: block.toolName || '工具结果',
        status: 'running',
        startedAt: at,
        updatedAt: at,
      };
      tools.set(tool.id, mergeToolBlock(tool, block, at));
    }
  }
  return [...tools.values()];
}

/** A result settles the call. A repeated call only fills in what is missing. */
export function mergeToolBlock(tool: ChatRunTool, block: BlockOf<'tool_use' | 'tool_result'>, at: number): ChatRunTool {
  if (block.type === 'tool_use') {
    return {
      ...tool,
      ...(tool.name === UNKNOWN_TOOL && block.toolName && { name: block.toolName }),
      ...(tool.input === undefined && block.toolInput !== undefined && { input: block.toolInput }),
      ...(!tool.displayName && block.displayName && { displayName: block.displayName }),
    };
  }
  return {
    ...tool,
    status: block.isError ? 'failed' : 'completed',
    output: block.toolOutput,
    updatedAt: at,
    ...(block.dynamicExpertTeam && { dynamicExpertTeam: block.dynamicExpertTeam }),
    ...(block.isError && { isError: true }),
  };
}

function newCall(id: string, block: BlockOf<'tool_use'>, at: number): ChatRunTool {
  return {
    id,
    name: block.toolName || UNKNOWN_TOOL,
    status: block.isError ? 'failed' : (block.toolStatus ?? 'completed'),
    startedAt: at,
    updatedAt: at,
    ...(block.toolInput !== undefined && { input: block.toolInput }),
    ...(block.displayName && { displayName: block.displayName }),
    ...(block.isError && { isError: true }),
  };
}

/** A call appears once per snapshot of its turn. The latest one determines the status. */
function withRepeatedCall(tool: ChatRunTool, block: BlockOf<'tool_use'>, at: number): ChatRunTool {
  const repeated = newCall(tool.id, block, at);
  const isLatest = at >= tool.updatedAt && (block.isError || block.toolStatus);
  return {
    ...repeated,
    ...tool,
    ...(isLatest && { status: repeated.status, isError: repeated.isError }),
    startedAt: Math.min(tool.startedAt, at),
    updatedAt: Math.max(tool.updatedAt, at),
  };
}

function openCallOf(name: string | undefined, tools: Map<string, ChatRunTool>): ChatRunTool | undefined {
  return name ? [...tools.values()].findLast((tool) => tool.name === name && tool.output === undefined) : undefined;
}

export interface TurnWork {
  tools: ChatRunTool[];
  /** The agent's current to-do list. */
  todos: TodoItem[];
  timeline: TurnTimelineEntry[];
}

/** Returns a turn's tools, to-dos and timeline from its live run, or else from its messages. */
export function turnWork(turn: ChatTurn, run: ChatRun | undefined): TurnWork {
  if (run) return withTodoList(run.tools, run.timeline, run.todos);
  const snapshot = turn.responses.flatMap(({ blocks }) => blocks).findLast((block) => block.type === 'todo_snapshot');
  return withTodoList(turnTools(turn), buildTurnTimeline(turn), snapshot?.todos);
}

/** Whether the agent has written nothing after the result of its last step. */
export function endsWithStep({ timeline, tools }: TurnWork): boolean {
  // Some models clear their to-do list after the answer.
  const isTodo = (toolId: string) => tools.some(({ id, name }) => id === toolId && name === TODO_TOOL);
  const last = timeline.findLast((entry) => entry.kind === 'text' || (entry.kind === 'tool' && !isTodo(entry.toolId)));
  // The cloud's records of other devices have the calls without their results, and behind the answer.
  return last?.kind === 'tool' && tools.some(({ id, output }) => id === last.toolId && output !== undefined);
}

/** Collapses all to-do tool calls into one list at the position of the first. */
function withTodoList(tools: ChatRunTool[], timeline: TurnTimelineEntry[] = [], todos?: TodoItem[]): TurnWork {
  const calls = tools.filter(({ name, input }) => name === TODO_TOOL && todosOfCall(input).length > 0);
  const isTodo = (entry: TurnTimelineEntry) =>
    entry.kind === 'todo' || (entry.kind === 'tool' && calls.some(({ id }) => id === entry.toolId));
  const first = timeline.findIndex(isTodo);
  return {
    tools,
    todos: todos ?? todosOfCall(calls.at(-1)?.input),
    timeline: timeline.flatMap((entry, index): TurnTimelineEntry[] => {
      if (!isTodo(entry)) return [entry];
      return index === first ? [{ kind: 'todo', key: 'todos' }] : [];
    }),
  };
}

/** Derives the status of the question tool from the pending prompt instead of the recorded call. */
export function presentTurnTools(
  tools: readonly ChatRunTool[],
  run: ChatRun | undefined,
  now = Date.now(),
): ChatRunTool[] {
  const prompt = run?.askUser;
  const isWaiting = prompt?.status === 'pending';
  const asking = prompt && (tools.find((tool) => tool.id === prompt.id) ?? tools.findLast(isOpenQuestion));
  const shown = tools.map((tool): ChatRunTool => {
    const isCurrent = prompt ? tool === asking : isAskUserToolName(tool.name);
    if (!isCurrent) return tool;
    if (isWaiting) return { ...tool, status: 'running', isError: undefined };
    const isAnswered = tool.status === 'running' || toolOutputLooksHitlPlaceholder(tool.output);
    return isAnswered ? { ...tool, status: 'completed', isError: undefined } : tool;
  });
  if (!run || !isWaiting || asking) return shown;
  return [...shown, { id: prompt.id, name: 'ask_user', status: 'running', startedAt: run.startedAt, updatedAt: now }];
}

/** "files__readFile" and "files.read-file" are both "read_file". */
export function normalizeToolName(name: string): string {
  const bareName = name
    .trim()
    .split(/__|[./:]/)
    .at(-1)!;
  return bareName
    .replace(/([a-z0-9])([A-Z])/g, '$1_$2')
    .replace(/[\s-]+/g, '_')
    .toLowerCase();
}

export function isAskUserToolName(name: string): boolean {
  return /^ask_?user(?:_?question)?$/i.test(name.trim());
}

function isOpenQuestion(tool: ChatRunTool): boolean {
  return isAskUserToolName(tool.name) && tool.status === 'running';
}

/** A question that interrupts the turn leaves an error result with an empty message. */
function toolOutputLooksHitlPlaceholder(output = ''): boolean {
  const record = fieldsOf(parseJson(output));
  if (record.success === false || record.ok === false) return !record.error && (record.data ?? null) === null;
  if (!/^\s*success\s*=\s*False\b/i.test(output) || !/data\s*=\s*None/i.test(output)) return false;
  const error = /\berror\s*=(.*)$/is.exec(output)?.[1]?.trim() ?? '';
  return /^(?:|''|""|None)$/i.test(error);
}

/** Builds a turn's timeline from its messages. Returns undefined if it is empty. */
export function buildTurnTimeline(turn: ChatTurn): TurnTimelineEntry[] | undefined {
  const stored = turn.responses.flatMap((response) => response.blocks).find((block) => block.type === 'timeline');
  const saved = stored?.timeline.filter((entry) => entry.kind !== 'text' || isNonBlank(entry.text));
  if (saved?.length) return saved;

  const timeline: TurnTimelineEntry[] = [];
  const toolIds = new Set<string>();
  for (const { block, index } of placedBlocks(turn)) {
    if (block.type === 'text' && block.trace === 'compact') {
      const key = `h-compact-${timeline.length}`;
      const mark = { ...block.compactStats, id: key, status: 'completed' as const };
      if (!mark.memberName) timeline.push({ kind: 'compact', key, mark });
    } else if (block.type === 'thinking' || block.type === 'text') {
      const isTrace = block.type === 'text' && block.trace !== undefined;
      if (!isTrace && isNonBlank(block.text)) addSegment(timeline, block.type, block.text.trim());
    } else if (block.type === 'tool_use' || block.type === 'tool_result') {
      const toolId = blockToolId(block, index);
      if (!toolIds.has(toolId)) timeline.push({ kind: 'tool', key: `h-tool-${toolId}`, toolId });
      toolIds.add(toolId);
    } else if (block.type === 'todo_snapshot' && !timeline.some((entry) => entry.kind === 'todo')) {
      timeline.push({ kind: 'todo', key: 'todos' });
    }
  }
  return timeline.length > 0 ? timeline : undefined;
}

function addSegment(timeline: TurnTimelineEntry[], kind: TimelineSegment['kind'], text: string): void {
  const last = timeline.at(-1);
  if (last?.kind === kind) timeline[timeline.length - 1] = { ...last, text: `${last.text}\n\n${text}` };
  else timeline.push({ kind, key: `h-${kind}-${timeline.length}`, text });
}
