/*
 * Checks how the memory store behaves when requests fail, time out, overlap or outlive their user.
 * Each test opens a store on mocked requests with the memory switched on and the text "old",
 * replaces some answers, runs an action, and compares the state and the toasts.
 */
import { expect, test, vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { UserSwitch } from '../../store/user-switch.ts';
import { createMemoryStore } from './memory-store.ts';

/**
 * Carries the two fields from which the store derives the message and whether the outcome is
 * certain.
 */
const failure = (code: string, nativeStatus?: number) => Object.assign(new Error(code), { code, nativeStatus });
const TIMEOUT = failure('FRAMEWORK_RPC_TIMEOUT');
const EDITED = { storeCompleted: true, triggerCompleted: true };

async function openMemory() {
  const memory = {
    getSettings: vi.fn(async () => ({ enabled: true })),
    setSettings: vi.fn(async (enabled: boolean) => ({ enabled })),
    getProfile: vi.fn(async () => ({ payload: { userMd: 'old' } })),
    modifyProfile: vi.fn(async () => EDITED),
  };
  const toasts: string[] = [];
  // Always empty, so nothing is seeded and the starting state comes from the refresh alone.
  const storage = { getItem: () => null, setItem() {}, removeItem() {} };
  const userSwitch = new UserSwitch(storage);
  const { getState: state } = createMemoryStore({
    memory: memory as unknown as ZarnApi['memory'],
    storage,
    userSwitch,
    // Translation returns the key itself, so the tests can compare short keys instead of texts.
    showToast: (text) => toasts.push(text.replace('memory.', '')),
    t: (key) => key,
  });
  await state().refreshMemory();
  return { memory, toasts, userSwitch, state };
}

// In the first row the memory would answer "off", yet the switch returns to on: a certain failure
// is rolled back without asking. After a timeout, the answer decides.
test.each([
  ['is rejected', failure('FRAMEWORK_MEMORY_NOT_READY'), { enabled: false }, true, 'error.notReady'],
  ['times out but takes effect', TIMEOUT, { enabled: false }, false, 'toast.toggleOff'],
  ['times out without effect', TIMEOUT, { enabled: true }, true, 'error.rpcTimeout'],
  ['times out and cannot be verified', TIMEOUT, undefined, undefined, 'error.outcomeUnknown'],
])('switching off %s', async (_name, error, settings, enabled, toast) => {
  const { memory, toasts, state } = await openMemory();
  memory.setSettings.mockRejectedValue(error);
  memory.getSettings.mockImplementation(async () => settings ?? Promise.reject(TIMEOUT));
  await state().toggleMemory();
  expect([state().enabled, toasts]).toEqual([enabled, [toast]]);
});

test('a refresh does not undo a switch that is being saved', async () => {
  const { state } = await openMemory();
  // The refresh starts first and reads "on", but the switch begins before that answer arrives, so
  // the answer must be ignored.
  await Promise.all([state().refreshMemory(), state().toggleMemory()]);
  expect(state().enabled).toBe(false);
});

// The columns are the result, then the expected text, draft and final toast. The draft comes back
// unless the instruction was stored.
test.each([
  [EDITED, 'new', '', 'toast.edited'],
  [{ ...EDITED, triggerCompleted: false }, 'old', '', 'error.triggerFailed'],
  [{ ...EDITED, storeCompleted: false }, 'old', ' tea ', 'error.storeFailed'],
  [failure('FRAMEWORK_MEMORY_OPERATION_FAILED', -6), 'old', ' tea ', 'error.contentTooLong'],
  [TIMEOUT, 'new', ' tea ', 'error.outcomeUnknown'],
])('an edit that ends with %o', async (result, content, draft, toast) => {
  const { memory, toasts, state } = await openMemory();
  memory.modifyProfile.mockImplementation(async () => ('code' in result ? Promise.reject(result) : result));
  // Different from the first text, so `content` reveals whether the profile was read again.
  memory.getProfile.mockResolvedValue({ payload: { userMd: 'new' } });
  state().setDraft(' tea ');
  await state().sendEdit();
  expect(state()).toMatchObject({ content, draft, activeRun: undefined });
  expect(toasts).toEqual(['toast.saving', toast]);
});

test('an edit that fails after the user has changed leaves nothing for the next user', async () => {
  const { memory, toasts, userSwitch, state } = await openMemory();
  memory.modifyProfile.mockRejectedValue(TIMEOUT);
  state().setDraft('tea');
  const sent = state().sendEdit();
  // Happens while the edit still waits for its answer. The promise must resolve all the same, with
  // no toast after "saving" and no draft put back.
  userSwitch.reset();
  await sent;
  expect(state()).toMatchObject({ content: '', draft: '' });
  expect(toasts).toEqual(['toast.saving']);
});
