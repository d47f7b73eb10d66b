import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createMemoryStorage, openTask, openWindow } from './testing/open-window.ts';
import { ScriptedCore } from './testing/scripted-core.ts';
import { UNSENT_TEXTS_KEY } from './unsent-texts.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('persists unsent text across a restart, except for deleted tasks', async () => {
  const { core, storage, state, id } = await openTask();
  const gone = core.addConversation('另一个');
  await state().sendMessage('一');
  state().enqueueQueuedSend({ id: 'queue-1', conversationId: id, createdAt: 1, text: '二' });
  state().setComposerDraft('new-task', '写了一半');
  state().setComposerDraft(gone.id, '没用了');
  await vi.advanceTimersByTimeAsync(1000);
  await state().deleteConversation(gone.id);
  await vi.advanceTimersByTimeAsync(1000);

  const { composerDrafts, queuedSends } = (await openWindow(core, storage)).state();
  expect(composerDrafts).toEqual({ 'new-task': expect.objectContaining({ text: '写了一半' }) });
  expect(queuedSends[id]?.map(({ text }) => text)).toEqual(['二']);
});

it('queues a question that the agent did not have when the application ended, but not one that is still being sent', async () => {
  const { core, storage, state, id } = await openTask();
  const send = (text: string) => state().enqueueQueuedSend({ id: text, conversationId: id, createdAt: 1, text });
  // The first turn ends before its send is answered.
  core.onSend = (turn) => (core.turns.length === 1 ? void turn.emit({ type: 'done' }) : new Promise(() => {}));
  send('已回答');
  send('还没收到');
  send('下一件');
  await vi.advanceTimersByTimeAsync(1000);
  const queueOf = async () => (await openWindow(core, storage)).state().queuedSends[id]?.map(({ text }) => text);
  expect(await queueOf()).toEqual(['下一件']);
  core.turns.length = 0;
  expect(await queueOf()).toEqual(['还没收到', '下一件']);
});

it('carries over what earlier versions kept in the page, once', async () => {
  const core = new ScriptedCore();
  const stored = { composerDrafts: { 'new-task': '以前写的' }, queuedSends: {} };
  const { storage, state } = await openWindow(
    core,
    createMemoryStorage({ [UNSENT_TEXTS_KEY]: JSON.stringify(stored) }),
  );
  expect(state().composerDrafts['new-task']?.text).toBe('以前写的');
  state().setComposerDraft('new-task', '');
  await vi.advanceTimersByTimeAsync(1000);
  expect((await openWindow(core, storage)).state().composerDrafts).toEqual({});
});

it('keeps what was written after a return to an earlier version, beside what the core has', async () => {
  const { core, storage, state, id } = await openTask();
  state().setComposerDraft('new-task', '新版写的');
  await vi.advanceTimersByTimeAsync(1000);
  const queued = { id: 'queue-1', conversationId: id, createdAt: 1, text: '旧版排队的' };
  const earlier = { composerDrafts: { 'new-task': '旧版写的' }, queuedSends: { [id]: [queued] } };
  storage.setItem(UNSENT_TEXTS_KEY, JSON.stringify(earlier));
  for (let start = 0; start < 2; start++) {
    const { composerDrafts, queuedSends } = (await openWindow(core, storage)).state();
    expect(composerDrafts['new-task']?.text).toBe('新版写的\n旧版写的');
    expect(queuedSends[id]?.map(({ text }) => text)).toEqual(['旧版排队的']);
  }
});
