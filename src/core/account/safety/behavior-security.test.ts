/*
 * Tests the path of a behavior event from validation to the decision, along with the request body,
 * the description of a staged skill and the log format. The service under test gets a silent log
 * and a send function that records its input, so the tests can tell whether an event was answered
 * with or without a request. Events are variations of one valid event, with a fresh event id
 * wherever a reused one would change the result.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { buildBehaviorBody } from './behavior-body.ts';
import { type BehaviorEvent, behaviorLogValue } from './behavior-event.ts';
import { BehaviorSecurityService } from './behavior-security.ts';
import type { RiskVerdict } from './run-moderation.ts';
import { buildSkillInstallFileEntry } from './staged-skill.ts';

const event: BehaviorEvent = {
  version: 1,
  eventId: 'e1',
  mode: 'authorize',
  stage: 'tool.before',
  sessionId: 'c1',
  tool: { id: 't1', name: 'run_command', arguments: { command: 'ls' } },
};
const skill = { name: 's', source: 'market', stagedPath: '/staged' };
const install: BehaviorEvent = { ...event, stage: 'skill.before_install', skill };

function setUp(send: () => Promise<RiskVerdict>) {
  const sent: BehaviorEvent[] = [];
  const security = new BehaviorSecurityService({
    log: { info() {}, warn() {}, error() {}, writeAudit() {} },
    userId: () => 'u1',
    send: (input, signal) => {
      sent.push(input);
      // Rejects as soon as the service aborts, even if the supplied function never settles. The
      // test for stopping depends on this.
      return new Promise((resolve, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason));
        send().then(resolve, reject);
      });
    },
  });
  return { security, sent };
}

// Each change is merged into the valid event and breaks one rule. The long id, for example, has
// 161 characters where 160 are allowed.
test.each<[string, object]>([
  ['another version', { version: 2 }],
  ['a long id', { eventId: 'e'.repeat(161) }],
  ['an id with a space', { eventId: 'e 1' }],
  ['a fractional sequence number', { seqNo: 1.5 }],
  ['a sequence number of zero', { seqNo: 0 }],
  ['a nameless tool', { tool: { id: 't', name: '' } }],
  ['authorization after the tool ran', { stage: 'tool.after' }],
  ['inspection before the tool ran', { mode: 'inspect' }],
  ['a skill without a staged path', { stage: 'skill.before_install', skill: { name: 's', source: 'market' } }],
  ['a malformed dialogue context', { dialogueContext: [{ text: 'a' }] }],
])('rejects an event with %s', async (_case, change) => {
  const { security, sent } = setUp(async () => ({}));
  await expect(security.handle({ ...event, ...change })).rejects.toThrow('Invalid behavior event');
  // Invalid events are refused before anything is sent.
  expect(sent).toEqual([]);
});

test('checks each event once and detects a reused event id', async () => {
  const { security, sent } = setUp(async () => ({ securityResult: 'REJECT', remind: '不行' }));
  // The second event is a copy, so the two are matched by content and not by object identity. They
  // arrive together and share one request.
  const replies = await Promise.all([security.handle(event), security.handle({ ...event })]);
  expect(replies).toEqual([
    { decision: 'deny', reason: '不行' },
    { decision: 'deny', reason: '不行' },
  ]);
  expect(sent).toHaveLength(1);
  // The same id with different content is a conflict. The earlier denial is not applied to it: a
  // tool call is allowed, and an installation is reported as unavailable.
  expect(await security.handle({ ...event, seqNo: 2 })).toEqual({ decision: 'allow', reason: 'event_id_conflict' });
  expect(await security.handle(install)).toEqual({ decision: 'unavailable', reason: 'event_id_conflict' });
});

test('when the service fails, allows tool calls and reports "unavailable" for skill installs', async () => {
  const { security } = setUp(() => Promise.reject(new Error('没有网络')));
  expect(await security.handle(event)).toEqual({ decision: 'allow', reason: 'request_failed' });
  const failed = { decision: 'unavailable', reason: 'request_failed' };
  expect(await security.handle({ ...install, eventId: 'e2' })).toEqual(failed);
  // A report only notifies, so it is accepted whether or not the request succeeds.
  expect(await security.handle({ ...event, eventId: 'e3', mode: 'report' })).toEqual({ decision: 'accepted' });
});

test('limits pending events to 64 and settles them on stop', async () => {
  // These requests never finish by themselves, so the 64 places stay occupied until the service is
  // stopped.
  const { security, sent } = setUp(() => new Promise(() => {}));
  const waiting = Array.from({ length: 64 }, (_, index) => security.handle({ ...event, eventId: `e${index}` }));
  const refused = { decision: 'allow', reason: 'queue_unavailable' };
  // The 65th event is answered at once without being sent, which the count at the end confirms.
  expect(await security.handle({ ...event, eventId: 'late' })).toEqual(refused);
  security.stop();
  // Stopping settles the waiting events as failed requests, so their callers are not left hanging.
  // Later events are refused as if the queue were full.
  expect(await waiting[63]).toEqual({ decision: 'allow', reason: 'request_failed' });
  expect(await security.handle({ ...event, eventId: 'later' })).toEqual(refused);
  expect(sent).toHaveLength(64);
});

test('describes the action in the request and truncates a long skill description', async () => {
  const auth = { credential: 'x', uid: 'u1', deviceId: 'd1' };
  const questionOf = (input: BehaviorEvent, body?: string) => {
    // The sequence number 3 is a fallback, used because the sample events have none of their own.
    const { questionText } = buildBehaviorBody(input, auth, 3, body === undefined ? body : { name: 's', body }) as {
      questionText: string;
    };
    return { text: questionText, value: JSON.parse(questionText) as unknown };
  };
  const call = {
    function: { name: 'run_command', arguments: '{"command":"ls"}' },
    index: 0,
    id: 't1',
    type: 'function',
  };
  expect(questionOf(event).value).toEqual(call);
  const after = { ...event, stage: 'tool.after', mode: 'inspect' } as const;
  expect(buildBehaviorBody(after, auth, 3, undefined)).toMatchObject({ seqNo: 3, isFinalEqualsLastText: false });
  // The sample has no result, which appears as a null payload, and no error, which is left out
  // altogether.
  expect(questionOf(after).value).toEqual({ funcName: 'run_command', toolCallId: 't1', payload: null });
  // The body has 40,000 characters, and each of them takes two in JSON. The excess is therefore
  // greater than the body's length, and the body is cut to nothing while the rest of the call
  // stays intact.
  const long = questionOf(install, '"\n'.repeat(20_000));
  expect(long.text.length).toBeLessThanOrEqual(8_000);
  expect(long.value).toMatchObject({ ...call, file: [{ name: 's' }] });
});

test('describes a skill by its Markdown file and a hash of all its files', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'skill-'));
  try {
    await mkdir(join(dir, 'sub'));
    await writeFile(join(dir, 'readme.MD'), 'read me');
    await writeFile(join(dir, 'guide.md'), 'guide');
    await writeFile(join(dir, 'sub/a.py'), 'print()');
    const before = await buildSkillInstallFileEntry(dir);
    // The size covers all three files: 7 + 5 + 7 = 19. The body comes from guide.md and not from
    // readme.MD.
    expect(before).toMatchObject({ body: 'guide', size: 19 });
    // The new content is also 7 characters long, so the hash has to change because of the content
    // and not the size.
    await writeFile(join(dir, 'sub/a.py'), 'print(1');
    const after = await buildSkillInstallFileEntry(dir);
    expect(after.hash).not.toBe(before.hash);
    // SKILL.md takes precedence over the other Markdown files once it exists.
    await writeFile(join(dir, 'SKILL.md'), 'the skill');
    expect((await buildSkillInstallFileEntry(dir)).body).toBe('the skill');
    // A directory that does not exist gives an entry with its name and an empty body instead of an
    // error.
    expect(await buildSkillInstallFileEntry(join(dir, 'missing'))).toEqual({ name: 'missing', body: '' });
  } finally {
    await rm(dir, { recursive: true });
  }
});

test('keeps logged values on one line', () => {
  // The string contains both a line feed and U+2028, since the two are escaped by different steps.
  const values = [undefined, null, 3, 'a\n\u2028b', [], {}].map(behaviorLogValue);
  expect(values).toEqual(['missing', 'null', '3', '"a\\n\\u2028b"', 'invalid_array', 'invalid_object']);
});
