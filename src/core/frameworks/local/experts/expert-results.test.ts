/*
 * Checks how loosely typed output of expert tools and ask-user requests becomes typed outcomes.
 * Tool results go through `read`, which wraps the output the way a tool event nests it, and
 * unusable output must give an empty object. The two ask-user parsers are called directly and give
 * undefined instead. The plan cases each spoil one detail of a valid plan, so a rejection can be
 * traced to that detail.
 */
import { expect, test } from 'vitest';
import type { Fields } from '#shared/lib/fields';
import { parseAskUserExpertNoPlan, parseAskUserExpertPlan, parseExpertToolResult } from './expert-results.ts';

const TOOL = 'dadezedu_plan_experts';
const read = (output: unknown) => parseExpertToolResult(TOOL, { payload: { tool_result: { raw_output: output } } }, 5);

/** Returns a valid plan with `change` applied. */
function plan(change: (plan: ReturnType<typeof readyPlan>) => unknown = () => undefined): Fields {
  const ready = readyPlan();
  change(ready);
  // Both places hold the same graph object, so a change to it shows in each, and no case fails
  // merely because the two differ.
  return { success: true, status: 'ready', ...ready, planned_graph: { graph: ready.graph } };
}

/**
 * A function, because the cases mutate what it returns and must not affect one another.
 */
const readyPlan = () => ({
  graph: {
    type: 'planned_graph',
    id: ' p ',
    directed: true,
    metadata: { status: 'ready', missing_inputs: [] as string[] },
    nodes: { a: { label: ' 甲 ', task: 't' }, b: { description: 'd' } } as Fields,
    edges: [{ source: 'a', target: 'b', relation: 'can_feed' }],
  },
  bindings: { a: ' x ', b: 'y' },
  expert_assets: { a: { source: 'local', avatar: 'DATA:IMAGE/png' }, b: { source: 'market', avatar: 'b.png' } },
});

test('parses a ready plan from JSON text', () => {
  // Padded values come out trimmed, and node b, which has no label, takes its id. The 5 that
  // `read` passes comes back as `composedAt`.
  expect(read(JSON.stringify(plan()))).toEqual({
    dynamicExpertTeam: {
      planId: 'p',
      nodes: [
        { id: 'a', label: '甲', subagentType: 'x', task: 't', source: 'local', avatar: 'DATA:IMAGE/png' },
        { id: 'b', label: 'b', subagentType: 'y', description: 'd' },
      ],
      edges: [{ source: 'a', target: 'b' }],
      composedAt: 5,
    },
  });
  expect(parseExpertToolResult('other', { raw_output: plan() })).toEqual({});
});

// Types are compared after trimming: a is bound to ' x ', so 'x' for b is already a duplicate.
test.each<[string, Parameters<typeof plan>[0]]>([
  ['duplicate subagent types', ({ bindings }) => (bindings.b = 'x')],
  ['an unbound expert', ({ bindings }) => (bindings.b = ' ')],
  ['an unknown relation', ({ graph }) => (graph.edges[0]!.relation = 'blocks')],
  ['a dangling edge', ({ graph }) => (graph.edges[0]!.target = 'c')],
  ['an undirected graph', ({ graph }) => (graph.directed = false)],
  ['missing inputs', ({ graph }) => graph.metadata.missing_inputs.push('x')],
  ['no nodes', ({ graph }) => (graph.nodes = {})],
])('rejects a plan with %s', (_, change) => {
  expect(read(plan(change))).toEqual({});
});

const expert = { id: 'e', name: ' 编辑 ', source: 'cache' };

test.each<[unknown, object]>([
  [
    { success: true, status: 'handed_off', plan_id: ' p ', expert },
    { expertHandoff: { planId: 'p', expert: { id: 'e', name: '编辑', source: 'cache' }, handedOffAt: 5 } },
  ],
  [{ success: true, status: 'handed_off', plan_id: 'p', expert: { ...expert, source: 'repo' } }, {}],
  [{ success: false, status: 'handoff_failed', plan_id: 'p' }, { expertHandoffFailedPlanId: 'p' }],
  [
    { success: true, status: 'no_plan', confirmation_id: 'c', decision: 'summon' },
    { expertNoPlanDecision: { confirmationId: 'c', decision: 'summon' } },
  ],
  [{ success: true, status: 'no_plan', confirmation_id: 'c', decision: 'wait' }, {}],
  ['{"success":', {}],
])('parses the result %j', (output, outcome) => {
  // Truncated JSON gives an empty object too, so the parser must not throw on it.
  expect(read(output)).toEqual(outcome);
});

test('rejects a proposed team if any part is invalid', () => {
  const member = (id: string, summary = '字'.repeat(81)) => ({ id, name: id, source: 'local', summary });
  const propose = (members: object[], candidate_count = 9) =>
    parseAskUserExpertPlan({ plan_id: 'p', candidate_count, members, display: { title: ' ' } });
  // The 81-character summary is dropped but its member stays. The 80 emoji are kept although they
  // take 160 UTF-16 units, so the limit can't be checked with `length`.
  expect(propose([member('a'), member('b', '🙂'.repeat(80))])).toEqual({
    planId: 'p',
    candidateCount: 9,
    members: [{ id: 'a', name: 'a', source: 'local' }, member('b', '🙂'.repeat(80))],
  });
  const eight = Array.from({ length: 8 }, (_, index) => member(String(index)));
  // Eight members are too many by themselves, as the candidate count of 9 would cover them.
  for (const members of [[], eight, [member('a'), member('a')], [member('a'), { id: 'b' }]]) {
    expect(propose(members)).toBeUndefined();
  }
  // There can't be fewer candidates than the two members proposed.
  expect(propose([member('a'), member('b')], 1)).toBeUndefined();
  const counts = [0, -1, 1.5].map((count) =>
    parseAskUserExpertNoPlan({ confirmation_id: 'c', candidate_count: count }),
  );
  expect(counts).toEqual([{ confirmationId: 'c', candidateCount: 0 }, undefined, undefined]);
});
