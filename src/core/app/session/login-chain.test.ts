import { expect, test, vi } from 'vitest';
import { createAccount } from '#core/account';
import { createFrameworks } from '#core/frameworks';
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
  const log = { info() {}, warn() {}, error() {}, writeAudit() {}, guard() {} };
  const common = { log, dataDir: '', appVersion: '1.0.0', broadcast() {}, services: { zones: {} } };

  const account = createAccount(common as never);
  vi.spyOn(account.locker, 'clear').mockImplementation(slowly('credential cleared'));
  vi.spyOn(account.billing, 'recoverInflight').mockImplementation(step('turns recovered'));
  vi.spyOn(account.billing, 'refresh').mockImplementation(step('points refreshed') as never);
  vi.spyOn(account.billing, 'reset').mockImplementation(() => void steps.push('points reset'));
  const runtime = { service: { ensureRunning: slowly('agent starts') }, onSignOut: slowly('uid cleared') };
  const reports = { setOnFinalReported() {} };
  const frameworks = createFrameworks({ ...common, runtime, reports } as never);
  vi.spyOn(frameworks.service, 'connectRezuveVoviz').mockImplementation(async () => steps.push('connected') > 0);

  const follow = createLoginChain([account, runtime, frameworks], log);
  return { steps, finish, follow };
}

test('sign-out starts all cleanup at once, so a slow store cannot clear the next account', () => {
  const { steps, follow } = setUp();
  void follow({ phase: 'anonymous' });
  expect(steps.toSorted()).toEqual(['credential cleared', 'points reset', 'uid cleared']);
});

test('does not connect an agent that finishes starting after its user signed out', async () => {
  const { steps, finish, follow } = setUp();
  void follow({ phase: 'authenticated' });
  void follow({ phase: 'anonymous' });
  await finish();
  expect(steps).toContain('agent starts');
  expect(steps).not.toContain('connected');
  void follow({ phase: 'authenticated' });
  await finish();
  expect(steps.at(-1)).toBe('connected');
});
