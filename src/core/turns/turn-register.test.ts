/*
 * Tests how a register of turns derives each turn's state, and the permission profile in force,
 * from the events it observes. Every test starts with the turn `r1` at work in conversation `c1`
 * with the profile `default`. Small builders make partial events, cast to the full type, with just
 * the fields that the cases need.
 */
import { beforeEach, expect, test } from 'vitest';
import type { FrameworkEvent } from '#shared/chat/events';
import type { TeamEvent } from '#shared/skills/experts';
import { TurnRegister } from './turn-register.ts';

let turns: TurnRegister;

// A new register for each test keeps cards, calls and profiles from leaking into the next one.
beforeEach(() => {
  turns = new TurnRegister();
  turns.begin({ id: 'r1', starter: 'window', conversationId: 'c1', text: '问' }).profile = 'default';
});

const of = { conversationId: 'c1', runId: 'r1' };
const tool = (toolCallId: string, phase: 'start' | 'result') =>
  ({ type: 'tool', ...of, toolCallId, toolName: 'bash', phase }) as FrameworkEvent;
const approval = (id: string, toolCallId = '') =>
  ({ type: 'approval', ...of, approval: { id, presentation: { toolCallId } } }) as FrameworkEvent;
const prompt = (id: string) => ({ type: 'ask-user', ...of, prompt: { id } }) as FrameworkEvent;
const team = (event: object) => ({ type: 'team', runId: 'r1', event: event as TeamEvent }) as FrameworkEvent;
const status = (memberId: string, state: string) => team({ kind: 'member-status', memberId, status: state });
const memberTool = (memberId: string, toolCallId: string) =>
  team({ kind: 'member-tool', memberId, toolCallId, phase: 'start' });

// A turn waits when the calls without a card of their own are no more than the cards that name no
// open call, and no other team member is busy. With calls `a` and `b` and a card for `a`, one call
// is left against no such card, so the turn works. With one call and a question, it is one against
// one, so the turn waits.
test.each<[string, FrameworkEvent[], string]>([
  ['its only call has a card', [tool('a', 'start'), approval('q', 'a')], 'waiting'],
  ['the card comes before its call', [approval('q', 'a'), tool('a', 'start')], 'waiting'],
  ['a second call has no card', [tool('a', 'start'), tool('b', 'start'), approval('q', 'a')], 'working'],
  [
    'the second call is done',
    [tool('a', 'start'), tool('b', 'start'), approval('q', 'a'), tool('b', 'result')],
    'waiting',
  ],
  [
    'each of two calls has a card',
    [tool('a', 'start'), tool('b', 'start'), approval('q', 'a'), approval('r', 'b')],
    'waiting',
  ],
  ['a question names no call', [tool('a', 'start'), prompt('q')], 'waiting'],
  ['a question names no call, beside another one', [tool('a', 'start'), tool('b', 'start'), prompt('q')], 'working'],
  [
    'another device has answered',
    [prompt('q'), { type: 'hitl-resolved', ...of, interruptId: 'q', kind: 'ask-user' }],
    'working',
  ],
  ['a member of the team works', [status('m', 'busy'), tool('a', 'start'), approval('q', 'a')], 'working'],
  ['the member has paused', [status('m', 'busy'), approval('q', 'a'), status('m', 'paused')], 'waiting'],
  [
    'the leader waits for the member, who waits for the user',
    [tool('task', 'start'), status('m', 'busy'), memberTool('m', 'a'), approval('q', 'a')],
    'waiting',
  ],
  ['the member waits, too', [status('m', 'busy'), memberTool('m', 'a'), approval('q', 'a')], 'waiting'],
])('if %s, the turn is %s', (_, events, state) => {
  for (const event of events) turns.observe(event);
  expect(turns.get('r1')?.state).toBe(state);
  // Only turns at work count towards the profile in force, so it is undefined while the sole turn
  // waits.
  expect(turns.profileInForce).toBe(state === 'working' ? 'default' : undefined);
});

test('an end that the agent records while it waits for the user or its team is only a pause', () => {
  // A recorded end counts only if it isn't older than the time since which the turn has been busy.
  const isOver = (recordedAt: number) => recordedAt >= turns.get('r1')!.busySince;
  const recordedAt = Date.now();
  expect(isOver(recordedAt)).toBe(true);
  for (const [pause, end] of [
    [prompt('q'), { type: 'hitl-resolved', ...of, interruptId: 'q', kind: 'ask-user' } as const],
    [status('m', 'busy'), status('m', 'idle')],
  ] as const) {
    turns.observe(pause);
    // During a pause even an end recorded right now doesn't count. This holds for a busy team
    // member as well as for an open question.
    expect(isOver(Date.now())).toBe(false);
    turns.observe(end);
    // Resuming moves `busySince` forward, so an end from before the pause stays void while a new
    // one counts. Subtracting 1 keeps the old time earlier even if everything happens within one
    // millisecond.
    expect([isOver(recordedAt - 1), isOver(Date.now())]).toEqual([false, true]);
  }
});

// `r2` is told only once `c2` is assigned, not when it begins or is accepted. `r1` began before
// the listener was set, so its first state is told with its next event. The final `done` adds no
// entry to the list.
test('each state of a turn is told once, and the first one when its conversation is known', () => {
  const told: string[] = [];
  turns.onState = ({ runId, conversationId, state }) => void told.push([runId, conversationId, state].join(' '));
  const phone = turns.begin({ id: 'r2', starter: 'phone' });
  phone.accept();
  phone.conversationId = 'c2';
  for (const event of [tool('a', 'start'), approval('q', 'a')]) turns.observe(event);
  turns.get('r1')?.closeCard('q');
  turns.observe({ type: 'done', ...of });
  expect(told).toEqual(['r2 c2 working', 'r1 c1 working', 'r1 c1 waiting', 'r1 c1 working']);
});

// While both turns work, `default` prevails over `full_access`. Once `r1` waits for an answer,
// only the scheduled turn counts.
test('the strictest profile of the turns at work is in force', () => {
  const scheduled = turns.begin({ id: 'r2', starter: 'schedule' });
  scheduled.profile = 'full_access';
  scheduled.conversationId = 'c2';
  expect([turns.profileInForce, turns.profileOf('c2'), turns.profileOf('c3')]).toEqual([
    'default',
    'full_access',
    undefined,
  ]);
  turns.observe(prompt('q'));
  expect(turns.profileInForce).toBe('full_access');
  // Closing the card puts `r1` back to work at once, and the returned function undoes that, so the
  // stricter profile comes and goes with the card.
  const reopen = turns.get('r1')!.closeCard('q');
  expect(turns.profileInForce).toBe('default');
  reopen();
  expect(turns.profileInForce).toBe('full_access');
  scheduled.end('done');
  // The scheduled turn has ended and `r1` waits again, so no turn at work is left to set a
  // profile.
  expect(turns.profileInForce).toBeUndefined();
});

test('the profile that the user chooses for a conversation holds at once, but not for a scheduled run', () => {
  const turn = turns.begin({ id: 'r2', starter: 'phone', conversationId: 'c2' });
  turn.profile = 'full_access';
  // Ends `r1`, whose `default` would otherwise hide the looser choice `auto_approve`.
  turns.get('r1')!.end('done');
  for (const chosen of ['default', 'auto_approve'] as const) {
    turns.applyChoice('c2', chosen);
    expect(turns.profileInForce).toBe(chosen);
  }
  // Shares the conversation `c2` with the phone's turn, so the starter is what exempts it from the
  // choice.
  const scheduled = turns.begin({ id: 'r3', starter: 'schedule', conversationId: 'c2' });
  scheduled.profile = 'full_access';
  turns.applyChoice('c2', 'default');
  expect(scheduled.profile).toBe('full_access');
});

test('what a turn owns is released once, in reverse order, and at once after its end', () => {
  const released: string[] = [];
  const turn = turns.get('r1')!;
  for (const name of ['lock', 'bill']) turn.own((ending) => void released.push(`${name} ${ending}`));
  turns.observe({ type: 'done', ...of });
  // The turn is already over, so this late error must neither release anything again nor change
  // the recorded ending.
  turns.observe({ type: 'error', ...of, error: '迟到' });
  // Nothing would release this later, so the callback runs immediately, and with `aborted` rather
  // than the turn's own ending `done`.
  turn.own((ending) => void released.push(`late ${ending}`));
  expect(released).toEqual(['bill done', 'lock done', 'late aborted']);
  expect([turn.state, turns.all()]).toEqual(['ended', []]);
});
