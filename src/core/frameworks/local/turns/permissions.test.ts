import { beforeEach, expect, test } from 'vitest';
import { TurnRegister } from '#core/turns';
import type { FrameworkEvent } from '#shared/chat/events';
import type { PermissionProfile } from '#shared/chat/permission';
import { AgentPermissions } from './permissions.ts';

let turns: TurnRegister;
let permissions: AgentPermissions;
/** What the agent's settings say. */
let written: PermissionProfile | undefined;
let write: (profile: PermissionProfile) => Promise<void>;
let chosen: Record<string, PermissionProfile>;

const silent = () => undefined;
const settled = () => new Promise((resolve) => setTimeout(resolve));
const observe = (event: object) =>
  turns.observe({ conversationId: 'strict', runId: 'strict', ...event } as unknown as FrameworkEvent);
const begin = (id: string, profile: PermissionProfile) =>
  permissions.begin(turns.begin({ id, starter: 'window', conversationId: id }), profile);

beforeEach(async () => {
  turns = new TurnRegister();
  chosen = {};
  write = async () => undefined;
  permissions = new AgentPermissions({
    turns,
    client: { isConnected: () => true, request: async () => ({}) as never },
    async applyPermissionProfile(profile) {
      await write(profile);
      written = profile;
      return true;
    },
    chosenPermission: (id) => chosen[id],
    signal: new AbortController().signal,
    log: { info: silent, warn: silent, error: silent, writeAudit: silent },
  });
  await begin('strict', 'default');
  await begin('free', 'full_access');
});

test('a turn that goes on while the access of another one is being granted withdraws it again', async () => {
  let finish = silent as () => void;
  write = () => new Promise((resolve) => (finish = resolve));
  observe({ type: 'approval', approval: { id: 'q', presentation: {} } });
  await settled();
  observe({ type: 'hitl-resolved', interruptId: 'q', kind: 'approval' });
  write = async () => undefined;
  finish();
  await settled();
  expect(written).toBe('default');
});

test('an answer that is repeated after a failure still brings back the permissions of its turn', async () => {
  observe({ type: 'approval', approval: { id: 'q', presentation: {} } });
  await settled();
  expect(written).toBe('full_access');
  const turn = turns.get('strict')!;
  const answer = async () => {
    const reopen = turn.closeCard('q');
    await permissions.resume(turn).catch((error: unknown) => {
      reopen();
      throw error;
    });
  };
  write = () => Promise.reject(new Error('locked'));
  await expect(answer()).rejects.toThrow('locked');
  write = async () => undefined;
  await answer();
  expect(written).toBe('default');
});

test('the user learns that a running turn keeps the access that they withdraw', async () => {
  turns.get('strict')!.end('done');
  await permissions.update();
  write = () => Promise.reject(new Error('locked'));
  turns.applyChoice('free', 'default');
  await expect(permissions.update()).rejects.toThrow('locked');
  write = async () => undefined;
  await permissions.update();
  expect(written).toBe('default');
});

test('a turn has the profile that the user chose after sending it, and a scheduled run its own', async () => {
  turns.get('strict')!.end('done');
  turns.get('free')!.end('done');
  chosen = { late: 'auto_approve', scheduled: 'default' };
  await begin('late', 'full_access');
  expect(written).toBe('auto_approve');
  turns.get('late')!.end('done');
  await permissions.begin(turns.begin({ id: 'run', starter: 'schedule', conversationId: 'scheduled' }), 'full_access');
  expect(written).toBe('full_access');
});
