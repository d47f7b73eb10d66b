import { randomUUID } from 'node:crypto';
import { EXPERTS } from './experts.ts';
import type { Tool } from './tool.ts';

const AGREE = '开始';

/** Proposes a team for one task and asks the user to confirm it. */
export const planExperts: Tool = {
  description: 'Find experts for a task that needs several of them; the user has to agree to the team.',
  parameters: { task: { type: 'string' } },
  required: ['task'],
  async run({ task }, { confirm }) {
    const planId = randomUUID();
    const members = EXPERTS.flatMap((expert) => expert.members ?? []).filter(({ role }) => role === 'member');
    const [answer] = await confirm(`dadezedu-plan:${planId}`, [
      {
        header: '专家分工',
        question: `这项任务适合由 ${members.map(({ name }) => name).join('、')} 一起完成，要开始吗？`,
        options: [{ label: AGREE }, { label: '不用了' }],
        tool_name: 'dadezedu_plan_experts',
        expert_plan: {
          plan_id: planId,
          candidate_count: members.length,
          members: members.map(({ id, name, description }) => ({ id, name, source: 'local', summary: description })),
        },
      },
    ]);
    if (!answer?.selected_options.includes(AGREE)) {
      const decision = { success: true, status: 'no_plan', confirmation_id: planId, decision: 'continue' };
      return { output: '用户不需要专家团', rawOutput: decision };
    }
    const ids = members.map(({ id }) => id);
    const graph = {
      type: 'planned_graph',
      id: planId,
      directed: true,
      metadata: { status: 'ready' },
      nodes: Object.fromEntries(members.map(({ id, name }) => [id, { label: name, task }])),
      edges: ids.slice(1).map((target, index) => ({ source: ids[index], target, relation: 'can_feed' })),
    };
    const bindings = Object.fromEntries(ids.map((id) => [id, `expert-${id}`]));
    return {
      output: `专家已就位：${members.map(({ name }) => name).join('、')}`,
      rawOutput: { success: true, status: 'ready', planned_graph: { graph }, bindings },
    };
  },
};
