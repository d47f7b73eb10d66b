import { expect, test } from 'vitest';
import { createLoginChain } from './login-chain.ts';

function setUp() {
  const steps: string[] = [];
  const slow: (() => void)[] = [];
  const step = (name: string) => async () => void steps.push(name);
  const slowly = (name: string) => () => {
    steps.push(name);
    return new Promise<void>((resolve) => slow.push(resolve));
  };
  const finish = async () => {
    for (const resolve of slow.splice(0)) resolve();
    await new Promise((resolve) => setImmediate(resolve));
  };
  const follow = createLoginChain({
    log: { info() {}, warn() {}, error() {}, writeAudit() {} },
    runtime: { ensureRunning: slowly('agent starts') as never, clearLoginUid: slowly('uid cleared') },
    frameworks: { connectRezuveVoviz: async () => steps.push('connected') > 0 },
    locker: { clear: slowly('credential cleared') },
    billing: {
      recoverInflight: step('turns recovered'),
      refresh: step('points asked') as never,
      reset: () => void steps.push('points reset'),
    },
    updates: { checkOnLogin: () => void steps.push('updates asked') },
  });
  return { steps, finish, follow };
}

test('an account is cleared at once, so that a slow store takes nothing from the next one', () => {
  const { steps, follow } = setUp();
  void follow({ phase: 'anonymous' });
  expect(steps.toSorted()).toEqual(['credential cleared', 'points reset', 'uid cleared']);
});

test('an agent that starts for a user who has left is not connected', async () => {
  const { steps, finish, follow } = setUp();
  void follow({ phase: 'authenticated' });
  void follow({ phase: 'anonymous' });
  await finish();
  expect(steps).toContain('agent starts');
  expect(steps).not.toContain('updates asked');
  expect(steps).not.toContain('connected');
  void follow({ phase: 'authenticated' });
  await finish();
  expect(steps).toContain('updates asked');
  expect(steps.at(-1)).toBe('connected');
});
