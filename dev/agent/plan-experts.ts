/*
 * Offers the user a team of experts, or a single one who takes over, and reports the choice as a
 * tool result. Each call makes one random id, which goes into both the confirmation and the
 * result, so the two can be matched. Binding an expert or returning a team graph happens only
 * after the user agrees. A refusal is still a successful result, told apart by its status.
 */
import { randomUUID } from 'node:crypto';
import type { Expert } from './expert-packages.ts';
import type { Tool, ToolContext, ToolResult } from './tool.ts';

/**
 * Serves as both the button label and the value looked for in the answer, so the two can't drift
 * apart.
 */
const AGREE = '开始';
const SUMMON = '召唤专家';
const MAX_MEMBERS = 7;

type Candidate = Pick<Expert, 'id' | 'name' | 'description' | 'avatar'>;

/** Proposed while fewer than two experts are installed. */
const STAFF: Candidate[] = [
  { id: 'writer', name: '撰稿人', description: '写出报告' },
  { id: 'checker', name: '核对员', description: '核对数字' },
];

/** Proposes a team, or one expert who takes over, and asks the user to confirm. */
export const planExperts: Tool = {
  description:
    'Find experts for a task that needs several of them, or hand the conversation over to the expert with the id ' +
    '`expert`. The user has to agree.',
  parameters: { task: { type: 'string' }, expert: { type: 'string' } },
  required: ['task'],
  async run({ task, expert: expertId }, context) {
    const planId = randomUUID();
    const installed = context.experts.installed().filter(({ type }) => type === 'agent');
    const expert = installed.find(({ id }) => id === expertId);
    // An unknown id must stop here, or it would fall through to a team that nobody asked for. An
    // empty id counts as none given.
    if (expertId && !expert) return askWithoutPlan(planId, context);

    // With nine agents installed, the first seven in list order are proposed; the task plays no
    // part in the choice. With one or none, the built-in pair is used.
    const members = expert ? [expert] : installed.length > 1 ? installed.slice(0, MAX_MEMBERS) : STAFF;
    if (!(await confirmPlan(planId, members, context))) return noPlan(planId, 'continue');
    if (!expert) return plannedTeam(planId, members, task);
    context.experts.bind(expert);
    return {
      output: `对话已交给${expert.name}`,
      rawOutput: { success: true, status: 'handed_off', plan_id: planId, expert: describe(expert) },
    };
  },
};

function describe({ id, name, description, avatar }: Candidate): object {
  return { id, name, source: 'local', summary: description, avatar };
}

async function confirmPlan(planId: string, members: Candidate[], { confirm }: ToolContext): Promise<boolean> {
  const names = members.map(({ name }) => name).join('、');
  const [answer] = await confirm(`dadezedu-plan:${planId}`, [
    {
      header: '专家分工',
      question: `这项任务适合由 ${names} ${members.length > 1 ? '一起' : ''}完成，要开始吗？`,
      options: [{ label: AGREE }, { label: '不用了' }],
      tool_name: 'dadezedu_plan_experts',
      expert_plan: { plan_id: planId, candidate_count: members.length, members: members.map(describe) },
    },
  ]);
  // No answer at all counts as a refusal.
  return answer?.selected_options.includes(AGREE) ?? false;
}

async function askWithoutPlan(id: string, { confirm }: ToolContext): Promise<ToolResult> {
  const [answer] = await confirm(`dadezedu-no-plan:${id}`, [
    {
      header: '专家分工',
      question: '没有找到合适的专家，接下来怎么做？',
      options: [{ label: '继续执行' }, { label: SUMMON }],
      tool_name: 'dadezedu_plan_experts',
      expert_no_plan: { confirmation_id: id, candidate_count: 0 },
    },
  ]);
  // Anything but the summon option, including no answer, lets the task continue without experts.
  return noPlan(id, answer?.selected_options.includes(SUMMON) ? 'summon' : 'continue');
}

function noPlan(confirmation_id: string, decision: 'continue' | 'summon'): ToolResult {
  return {
    output: decision === 'summon' ? '用户要自己去召唤专家' : '用户不需要专家团',
    rawOutput: { success: true, status: 'no_plan', confirmation_id, decision },
  };
}

function plannedTeam(planId: string, members: Candidate[], task: unknown): ToolResult {
  const ids = members.map(({ id }) => id);
  // The edges form a chain in member order. Since `slice(1)` shifts the targets by one,
  // `ids[index]` is the member before the target: a, b, c gives a→b and b→c.
  const graph = {
    type: 'planned_graph',
    id: planId,
    directed: true,
    metadata: { status: 'ready' },
    nodes: Object.fromEntries(members.map(({ id, name }) => [id, { label: name, task }])),
    edges: ids.slice(1).map((target, index) => ({ source: ids[index], target, relation: 'can_feed' })),
  };
  const bindings = Object.fromEntries(ids.map((id) => [id, `expert-${id}`]));
  const expert_assets = Object.fromEntries(members.map(({ id, avatar }) => [id, { source: 'local', avatar }]));
  return {
    output: `专家已就位：${members.map(({ name }) => name).join('、')}`,
    rawOutput: { success: true, status: 'ready', planned_graph: { graph }, bindings, expert_assets },
  };
}
