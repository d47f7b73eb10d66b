/*
 * Checks how sub-agent calls are picked out of a run's tools, matched with the experts of a plan
 * and turned into names, run times and state labels. `dispatch` builds such a call and `team` is a
 * plan with one expert. The tasks that `collectSubagentTasks` returns are also the input for
 * looking up an expert's dispatch and its state.
 */
import { expect, test } from 'vitest';
import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import type { ChatRunTool, RunStatus } from './run.ts';
import { collectSubagentTasks, dispatchOfExpert, dispatchState, formatDuration, resumedTeamOf } from './subagents.ts';

const dispatch = (id: string, input?: unknown, status: ChatRunTool['status'] = 'completed'): ChatRunTool => ({
  id,
  name: 'sessions_spawn',
  status,
  startedAt: 1000,
  updatedAt: 126_400,
  input,
});

/**
 * The node's id and type differ on purpose: calls name the type `writer`, while the resulting task
 * refers to the expert as `w`.
 */
const team = { planId: 'p', nodes: [{ id: 'w', label: '撰稿人', subagentType: 'writer' }], edges: [], composedAt: 0 };

test('50 sub-agents get different names, and the next repeats its own first choice', () => {
  const aliases = collectSubagentTasks(Array.from({ length: 51 }, (_, i) => dispatch(`call-${i}`))).map(
    ({ alias }) => alias,
  );
  expect(new Set(aliases.slice(0, 50)).size).toBe(50);
  // Collected alone, the call has no earlier names to avoid, so it gets its first choice.
  expect(aliases[50]).toBe(collectSubagentTasks([dispatch('call-50')])[0]!.alias);
});

test('reads arguments given as JSON text and recognises planned experts', () => {
  // Four calls give three tasks, since `read_file` is no dispatch. The type in the first is
  // matched despite its spaces, and `[1]` is valid JSON but holds no named arguments, so type and
  // task stay empty.
  const tools = [
    dispatch('a', '{"subagent_type":" writer ","task_description":"写"}'),
    dispatch('b', { task_description: '第一行\n第二行' }),
    dispatch('c', '[1]'),
    { ...dispatch('d'), name: 'read_file' },
  ];
  expect(collectSubagentTasks(tools, team)).toMatchObject([
    { alias: '撰稿人', typeLabel: '本地专家', expertId: 'w', planId: 'p', task: '写', background: true },
    { name: '第一行' },
    { type: '', task: '' },
  ]);
});

test('a turn without a plan goes on with the latest one that has its experts', () => {
  const planned = (planId: string, ...types: string[]): ChatMessage => {
    const nodes = types.map((type) => ({ id: type, label: type, subagentType: type }));
    const dynamicExpertTeam = { ...team, planId, nodes };
    const blocks: ChatBlock[] = [{ type: 'tool_result', toolOutput: '', dynamicExpertTeam }];
    return { id: planId, conversationId: 'c', role: 'assistant', createdAt: 0, blocks };
  };
  const messages = [planned('first', 'writer', 'checker'), planned('second', 'painter')];
  // Only the older plan has a `checker`, so it is chosen over the latest one. Its `writer` is left
  // out because this turn didn't dispatch it.
  expect(resumedTeamOf([dispatch('a', { subagent_type: 'checker' })], messages)).toMatchObject({
    planId: 'first',
    nodes: [{ label: 'checker' }],
  });
  expect(resumedTeamOf([dispatch('a', { subagent_type: 'research' })], messages)).toBeUndefined();
});

test('formats the run time', () => {
  // 126,400 − 1000 = 125,400 ms, of which the last 400 are dropped.
  expect(formatDuration(dispatch('a'))).toBe('2m05s');
  // A running call is measured up to the given time and not to `updatedAt`: 43,000 − 1000 ms is 42
  // s.
  expect(formatDuration(dispatch('a', {}, 'running'), 43_000)).toBe('42s');
  expect(formatDuration({ ...dispatch('a'), startedAt: 0 })).toBeUndefined();
});

// With several dispatches the last one decides, so a completed one followed by a failed one shows
// a failure. The turn's status matters where a failed call was stopped along with an aborted turn,
// and where there is no dispatch: the expert is still to come in a running turn, but was not run
// in one that ended.
test.each<[ChatRunTool['status'][], RunStatus, string]>([
  [['completed'], 'aborted', '已完成'],
  [['failed'], 'aborted', '已停止'],
  [['completed', 'failed'], 'completed', '失败'],
  [['completed', 'running'], 'running', '执行中'],
  [[], 'error', '未执行'],
  [[], 'running', '待执行'],
])('an expert with dispatches %j in a turn that is %s shows %s', (statuses, turnStatus, text) => {
  // The status also serves as the call id, which is unique because no row repeats a status.
  const tools = statuses.map((status) => dispatch(status, { subagent_type: 'writer' }, status));
  expect(dispatchState(dispatchOfExpert(collectSubagentTasks(tools, team), 'w'), turnStatus).text).toBe(text);
});
