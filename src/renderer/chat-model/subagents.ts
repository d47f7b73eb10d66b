import type { ChatMessage } from '#shared/chat/chat';
import { type Fields, isFields } from '#shared/lib/fields';
import { twoDigits } from '#shared/lib/format-time';
import { parseJson } from '#shared/lib/json';
import type { DynamicExpertTeamSnapshot } from '#shared/skills/expert-plans';
import type { ChatRunTool, TurnStatus } from './run.ts';

/** One dispatch of a sub-agent. */
export interface SubagentTask extends Pick<
  ChatRunTool,
  'id' | 'status' | 'startedAt' | 'updatedAt' | 'input' | 'output'
> {
  /** What the dispatch is for. */
  name: string;
  /** What the sub-agent is called. */
  alias: string;
  type: string;
  typeLabel: string;
  task: string;
  background: boolean;
  /** Set, with `planId` and `role`, if the sub-agent is an expert of the planned team. */
  expertId?: string;
  planId?: string;
  role?: string;
}

/** Names are picked by index, so reordering them renames the sub-agents of existing tasks. */
const SUBAGENT_NAME_POOL = `子墨 若溪 浩然 思远 雨桐 明轩 诗涵 景行 知夏 云舒
  清和 书瑶 嘉树 安然 星野 望舒 怀瑾 沐阳 语嫣 承宇
  静姝 博文 念初 逸凡 晓岚 修远 芷晴 睿泽 南乔 致远
  映雪 锦程 以宁 天佑 采薇 亦辰 初晴 文昊 听澜 俊逸
  婉清 启明 乐言 松韵 慕白 秋实 心怡 正则 青禾 凌云`.split(/\s+/);

const BACKGROUND_DISPATCH = 'sessions_spawn';
const DISPATCH_TOOLS = new Set([BACKGROUND_DISPATCH, 'task_tool', 'spawn_subagent']);
const TYPE_LABELS = new Map([
  ['general-purpose', '通用'],
  ['general_purpose', '通用'],
  ['research', '调研'],
  ['explore', '探索'],
  ['plan', '规划'],
  ['code', '编程'],
  ['browser', '浏览器'],
]);
const NAME_LENGTH = 40;

export const STATUS_LABEL: Record<SubagentTask['status'], string> = {
  running: '执行中',
  completed: '已完成',
  failed: '失败',
};

export function isSubagentDispatchTool(name: string): boolean {
  return DISPATCH_TOOLS.has(name.trim().toLowerCase());
}

export function collectSubagentTasks(tools: readonly ChatRunTool[], team?: DynamicExpertTeamSnapshot): SubagentTask[] {
  const used = new Set<number>();
  return tools
    .filter(({ name }) => isSubagentDispatchTool(name))
    .map(({ id, name, displayName, status, startedAt, updatedAt, input, output }) => {
      const args = argsRecord(input);
      const type = trimmed(args?.subagent_type);
      const task = trimmed(args?.task_description);
      const expert = team?.nodes.find(({ subagentType }) => subagentType === type);
      return {
        id,
        name: expert?.label || displayName?.trim() || shorten(task.split('\n', 1)[0]!),
        alias: expert?.label || pickSubagentName(id, used),
        type,
        typeLabel: expert ? '本地专家' : subagentTypeLabel(type),
        task,
        status,
        background: name.trim().toLowerCase() === BACKGROUND_DISPATCH,
        startedAt,
        updatedAt,
        ...(expert?.id && team?.planId && { expertId: expert.id, planId: team.planId, role: expert.description }),
        ...(input !== undefined && { input }),
        ...(output !== undefined && { output }),
      };
    });
}

/** The team that the agent planned last. */
export function plannedTeamOf(tools: readonly ChatRunTool[]): DynamicExpertTeamSnapshot | undefined {
  return tools.findLast(({ dynamicExpertTeam }) => dynamicExpertTeam)?.dynamicExpertTeam;
}

/** A turn can go on with an earlier turn's plan. Returns the latest such plan, with only the experts sent to work. */
export function resumedTeamOf(
  tools: readonly ChatRunTool[],
  messages: readonly ChatMessage[],
): DynamicExpertTeamSnapshot | undefined {
  return messages
    .flatMap(({ blocks }) => blocks)
    .flatMap((block) => (block.type === 'tool_result' && block.dynamicExpertTeam) || [])
    .map((plan) => {
      const dispatched = collectSubagentTasks(tools, plan).map(({ expertId }) => expertId);
      return { ...plan, nodes: plan.nodes.filter(({ id }) => dispatched.includes(id)) };
    })
    .findLast(({ nodes }) => nodes.length > 0);
}

function argsRecord(input: unknown): Fields | undefined {
  const args = typeof input === 'string' ? parseJson(input.trim()) : input;
  return isFields(args) ? args : undefined;
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

function shorten(text: string): string {
  const characters = Array.from(text.trim());
  return characters.slice(0, NAME_LENGTH).join('') + (characters.length > NAME_LENGTH ? '…' : '');
}

function subagentTypeLabel(type: string): string {
  return TYPE_LABELS.get(type.toLowerCase().replace(/[_-]agent$/, '')) ?? (type || '子代理');
}

/** Returns the seed's name, or the next one that is not in `used`, and adds its index to `used`. */
function pickSubagentName(seed: string, used: Set<number>): string {
  let hash = 0;
  for (let i = 0; i < seed.length; i++) hash = (hash * 31 + seed.charCodeAt(i)) % 100_000;
  const { length } = SUBAGENT_NAME_POOL;
  let index = hash % length;
  while (used.size < length && used.has(index)) index = (index + 1) % length;
  used.add(index);
  return SUBAGENT_NAME_POOL[index]!;
}

export function formatDuration(
  { status, startedAt, updatedAt }: Pick<SubagentTask, 'status' | 'startedAt' | 'updatedAt'>,
  now = Date.now(),
): string | undefined {
  if (!startedAt) return undefined;
  const seconds = Math.max(0, Math.round(((status === 'running' ? now : updatedAt) - startedAt) / 1000));
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${twoDigits(seconds % 60)}s`;
}

/** Returns the avatars of a planned team by node id. `loaded` has those read from the experts' files. */
export function resolveDynamicExpertAvatars(
  team: DynamicExpertTeamSnapshot | undefined,
  installed: readonly { id: string; type: string; avatar?: string }[] = [],
  loaded: Readonly<Record<string, string>> = {},
): Map<string, string> {
  const avatars = new Map<string, string>();
  for (const { id, source, avatar } of team?.nodes ?? []) {
    const found = source
      ? avatar || loaded[id]
      : installed.find((each) => each.id === id && each.type === 'agent')?.avatar;
    if (found) avatars.set(id, found);
  }
  return avatars;
}

/** An expert with several dispatches shows the one with the lowest value. */
const EXPERT_TASK_STATUS_PRIORITY: Record<SubagentTask['status'], number> = { failed: 0, running: 1, completed: 2 };

export function dispatchOfExpert(tasks: readonly SubagentTask[], expertId: string): SubagentTask | undefined {
  return tasks
    .filter((task) => task.expertId === expertId)
    .toSorted((a, b) => EXPERT_TASK_STATUS_PRIORITY[a.status] - EXPERT_TASK_STATUS_PRIORITY[b.status])[0];
}

export interface DispatchState {
  text: string;
  dot: 'done' | 'error' | 'paused' | 'busy' | 'idle';
}

/** `task` is undefined for a planned expert who has not been dispatched. */
export function dispatchState(task: SubagentTask | undefined, turnStatus: TurnStatus): DispatchState {
  if (task?.status === 'completed') return { text: '已完成', dot: 'done' };
  if (turnStatus === 'aborted') return { text: '已停止', dot: 'paused' };
  if (task) return { text: STATUS_LABEL[task.status], dot: task.status === 'failed' ? 'error' : 'busy' };
  return { text: turnStatus === 'error' || turnStatus === 'completed' ? '未执行' : '待执行', dot: 'idle' };
}
