/*
 * Checks how the expert, team, skill and memory adapters read the agent's replies, using fakes in
 * place of a running agent. Table tests feed one row or payload to a mapper and compare part of
 * the result. The other tests build an adapter on a fake request function and check what it
 * returns or how it rejects. No state is shared between tests, since the helpers at the top hold
 * none.
 */
import { expect, test } from 'vitest';
import type { Fields } from '#shared/lib/fields';
import { AgentExperts, mapExpertRow } from './experts/experts.ts';
import { mapTeamPayloadToEvent, mapTeamSnapshot } from './experts/team.ts';
import type { AgentRequest } from './link/client.ts';
import { AgentMemory } from './memory.ts';
import { AgentSkills, mapSkillRow } from './skills.ts';

/** A fake agent with one response per method. Other methods reject. */
const agent = (responses: Record<string, Fields>): AgentRequest => {
  // A method without a response rejects with 'down', which is the message the tests match to
  // recognise an agent that didn't answer.
  return async (method) => responses[method] ?? Promise.reject(new Error('down'));
};
const silent = () => undefined;
const log = { info: silent, warn: silent, error: silent, writeAudit: silent };

// Each pair is a raw row and the part of the skill that matters. Undefined means that the row is
// dropped, as for one with neither name nor title.
test.each<[Fields, object | undefined]>([
  [
    { name: 'a', slug: 'a' },
    { id: 'a', slug: undefined, source: 'local', enabled: true, ready: true },
  ],
  [
    { title: 'b', slug: 'c', source: 'marketplace' },
    { id: 'b', slug: 'c', source: 'market' },
  ],
  [
    { name: 'a', source: 'bundled', enabled: false },
    { source: 'builtin', enabled: false },
  ],
  [
    { name: 'a', missing: ['x'], eligible: true },
    { ready: false, missing: ['x'] },
  ],
  [{ name: 'a', missing: [], missing_requirements: ['x'] }, { ready: true }],
  [{ description: 'x' }, undefined],
])('maps the skill %j', (row, skill) => {
  const mapped = mapSkillRow(row);
  // toMatchObject wants an expected key to exist even if its value is undefined. The spread
  // supplies `slug` where the mapper leaves it out and gives way where it doesn't.
  if (skill) expect({ slug: undefined, ...mapped }).toMatchObject(skill);
  else expect(mapped).toBeUndefined();
});

test('an agent that is down is not taken for one without skills, and an install has to be confirmed', async () => {
  // Only the install has a response, so listing fails while the same agent can still confirm an
  // install further down.
  const down = new AgentSkills(agent({ 'skills.install': { success: true } }));
  await expect(down.list()).rejects.toThrow('down');
  await expect(down.getDetail('x')).rejects.toThrow('down');
  // Here the agent does answer, but without skills, which has to give a different error from an
  // agent that is down.
  await expect(new AgentSkills(agent({ 'skills.list': {} })).getDetail('x')).rejects.toMatchObject({
    code: 'FRAMEWORK_SKILL_NOT_FOUND',
    message: '技能不存在: x',
  });
  expect(await down.install('x')).toMatchObject({ id: 'x', source: 'market', ready: true });
  // An empty reply arrives normally but has no `success`, so it must not count as an install.
  const refusing = new AgentSkills(agent({ 'skills.install': {} }));
  await expect(refusing.install('x')).rejects.toThrow('安装技能失败');
});

test('uses an avatar URL directly, and an avatar path only for an installed expert', () => {
  // The second member has a name but no id, so it has to disappear from the result.
  const members = [{ id: 'm', avatar: 'm.png' }, { name: 'nobody' }];
  // The blank avatar_url has to count as missing, so that the avatar in the metadata is used.
  const row = { id: 'e', avatar_url: ' ', metadata: { avatar: 'e.png' }, members };
  expect(mapExpertRow({ ...row, source: 'local' })).toMatchObject({
    avatarPath: 'e.png',
    members: [{ id: 'm', name: 'm', role: 'member', avatarPath: 'm.png' }],
  });
  // The same row without a source isn't local, so its file path has to go.
  expect(mapExpertRow(row)).not.toHaveProperty('avatarPath');
  // The only member has no id. With none left, the `members` key itself has to be absent, not an
  // empty list.
  expect(mapExpertRow({ id: 'e', avatar_url: 'HTTPS://x/e', members: [{}] })).toEqual(
    expect.not.objectContaining({ members: expect.anything() }),
  );
});

// The reply names cursor 1 whatever was asked. The first request sends 0, and 1 is greater, so a
// second follows; it sends 1, gets 1 again and ends the loop despite has_more.
test('stops reading team history when the cursor does not advance', async () => {
  let requestCount = 0;
  const request = async (_: string, params?: Fields) => {
    requestCount += 1;
    // The timestamps are in seconds, 1_700_000_000 and then one more, and come out in
    // milliseconds. The 7 is no record and has to be skipped.
    const records = [{ event_type: 'team.completed', timestamp: 1_700_000_000 + Number(params?.cursor) }, 7];
    return { records, next_cursor: 1, has_more: true };
  };
  const experts = new AgentExperts(
    request,
    () => false,
    async () => {},
  );
  const event = { kind: 'round-complete', action: 'completed', summary: '本轮已完成', conversationId: 'c' };
  expect(await experts.getTeamHistory('c')).toEqual([
    { ...event, timestamp: 1_700_000_000_000 },
    { ...event, timestamp: 1_700_000_001_000 },
  ]);
  expect(requestCount).toBe(2);
});

// The rows also cover normalisation: ' a ' is trimmed, 'Shutdown_Requested' is lowercased and
// shown as offline, the numeric task id 3 becomes '3', and an empty content gives way to the text.
test.each<[string, Fields, object | undefined]>([
  ['team.member', { type: 'team.member.execution_changed', member_id: 'a' }, undefined],
  [
    'team.member',
    { type: 'team.member.status_changed', member_name: ' a ', new_status: 'Shutdown_Requested' },
    { kind: 'member-status', action: 'status_changed', memberId: 'a', memberName: 'a', status: 'offline' },
  ],
  [
    'team.task',
    { type: 'team.task.claimed', task_id: 3, assignee: 'a' },
    {
      kind: 'task',
      action: 'claimed',
      summary: 'team.task.claimed',
      task: { taskId: '3', title: '', assigneeId: 'a' },
    },
  ],
  [
    'team.message',
    { type: 'team.message.sent', sender: 'a', target: 'b', content: '', text: '好' },
    { kind: 'message', action: 'sent', fromMemberId: 'a', toMemberId: 'b', summary: '好', detail: '好' },
  ],
  ['team.human_prompt', { member_id: 'me', prompt: '选哪个？' }, { kind: 'human-prompt', prompt: '选哪个？' }],
  ['team.other', { type: 'team.other' }, undefined],
])('maps %s with %j', (type, data, event) => {
  // The fixed timestamp 1 keeps the mapper from using the clock.
  const mapped = mapTeamPayloadToEvent(type, data, 'c', 1);
  if (event) expect(mapped).toMatchObject({ ...event, conversationId: 'c', timestamp: 1 });
  else expect(mapped).toBeUndefined();
});

test('excludes the leading agent from the team members', () => {
  // The first is excluded by its id and the last for having none. The middle one stays although
  // its role is 'leader', and its upper-case RUNNING is read from execution_status as busy.
  const members = [{ member_id: 'leader' }, { member_id: 'a', role: 'leader', execution_status: 'RUNNING' }, {}];
  // Covers the order of titles: 't' takes its content, 'u' its own id, and a task without an id is
  // dropped even though it has a title.
  const tasks = [{ task_id: 't', content: '写' }, { task_id: 'u' }, { title: 'x' }];
  expect(mapTeamSnapshot({ members, tasks })).toEqual({
    teamId: null,
    members: [{ memberId: 'a', name: 'a', role: 'lead', status: 'busy' }],
    tasks: [
      { taskId: 't', title: '写', content: '写', status: '' },
      { taskId: 'u', title: 'u', status: '' },
    ],
  });
});

test.each<[string, Fields, boolean]>([
  ['everything was cleared', {}, true],
  ['a row failed', { failedRows: 1 }, false],
  ['a count is not an integer', { indexRows: 2.5 }, false],
  ['the cleared flag is missing', { cleared: undefined }, false],
])('validates the memory reset result when %s', async (_, change, isDone) => {
  // Each case changes one field of a reply that would pass, so a rejection can only come from that
  // field. Spreading `cleared: undefined` overwrites the true.
  const result = {
    cleared: true,
    memoryRows: 3,
    stateRows: 0,
    indexRows: 0,
    securityRows: 0,
    failedRows: 0,
    ...change,
  };
  const reset = new AgentMemory(agent({ 'memory.profile.reset': result }), log).resetProfile();
  if (isDone) expect(await reset).toEqual(result);
  else await expect(reset).rejects.toMatchObject({ code: 'FRAMEWORK_MEMORY_OPERATION_FAILED' });
});
