import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startingDraftKey } from './composer-drafts.ts';
import { openTask, openWindow } from './testing/open-window.ts';
import { RETRY_MS } from './unsent-texts.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('persists unsent text across a restart, except for deleted tasks', async () => {
  const { core, storage, state, id } = await openTask();
  const gone = core.addConversation('另一个');
  await state().sendMessage('一');
  state().enqueueQueuedSend({ id: 'queue-1', conversationId: id, createdAt: 1, text: '二' });
  state().addComposerPrompt('new-task', '写了一半');
  state().addComposerPrompt(gone.id, '没用了');
  await vi.advanceTimersByTimeAsync(1000);
  await state().deleteConversation(gone.id);
  await vi.advanceTimersByTimeAsync(1000);

  const { composerDrafts, queuedSends } = (await openWindow(core, storage)).state();
  expect(composerDrafts).toEqual({ 'new-task': expect.objectContaining({ text: '写了一半' }) });
  expect(queuedSends[id]?.map(({ text }) => text)).toEqual(['二']);
});

it('keeps one copy of what is typed while the stored texts are read, also if its task is being created', async () => {
  const { core, state, userSwitch } = await openWindow();
  let read = () => {};
  core.onReadUnsentTexts = () => new Promise((resolve) => (read = resolve));
  userSwitch.reset();
  const signingIn = userSwitch.init();
  state().addComposerPrompt('new-task', '刚写的');
  await vi.advanceTimersByTimeAsync(1000);
  read();
  await signingIn;
  expect(state().composerDrafts['new-task']?.text).toBe('刚写的');

  state().moveComposerDraft('new-task', startingDraftKey());
  await state().refreshConversations();
  expect(state().composerDrafts['new-task']).toBeUndefined();
  state().addComposerPrompt('new-task', '下一件');
  await vi.advanceTimersByTimeAsync(1000);
  core.onReadUnsentTexts = () => {};
  const { composerDrafts } = (await openWindow(core)).state();
  expect(composerDrafts).toEqual({ 'new-task': expect.objectContaining({ text: '刚写的\n下一件' }) });
});

it('keeps a stored draft that cannot be read at first, with what is typed meanwhile', async () => {
  const { core, storage, state: before } = await openWindow();
  before().addComposerPrompt('new-task', '写了一半');
  await vi.advanceTimersByTimeAsync(1000);
  core.onReadUnsentTexts = () => Promise.reject(new Error('文件暂时无法读取'));
  const { state } = await openWindow(core, storage);
  state().addComposerPrompt('new-task', '刚写的');
  await vi.advanceTimersByTimeAsync(2 * RETRY_MS);
  expect(core.unsentTexts).toEqual({ 'draft:new-task': expect.objectContaining({ text: '写了一半' }) });

  core.onReadUnsentTexts = () => {};
  await vi.advanceTimersByTimeAsync(2 * RETRY_MS);
  const both = expect.objectContaining({ text: '写了一半\n刚写的' });
  expect([state().composerDrafts, core.unsentTexts]).toEqual([{ 'new-task': both }, { 'draft:new-task': both }]);
});

it('tells as long as texts cannot be stored', async () => {
  const { core, state } = await openWindow();
  core.onKeepUnsentTexts = () => Promise.reject(new Error('磁盘空间不足'));
  state().addComposerPrompt('new-task', '写了一半');
  await vi.advanceTimersByTimeAsync(3 * RETRY_MS);
  expect(state().lacksSavedTexts).toBe(true);
  core.onKeepUnsentTexts = () => {};
  await vi.advanceTimersByTimeAsync(RETRY_MS);
  expect(state().lacksSavedTexts).toBe(false);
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

it('does not offer a question again if the window closes as soon as the agent has it', async () => {
  const { core, state, id } = await openTask();
  state().addComposerPrompt(id, '写总结');
  await vi.advanceTimersByTimeAsync(1000);
  // As the composer does it.
  state().enqueueQueuedSend({ id: 'queue-1', conversationId: id, createdAt: 1, text: '写总结' });
  state().clearComposerAfterSend(id);
  await vi.advanceTimersByTimeAsync(0);
  expect(core.lastTurn(id).state).toBe('working');
  expect(core.unsentTexts).toEqual({});
});

it('puts an answer that was begun into the draft of its task if the question has ended with the application', async () => {
  const { core, storage, state, id } = await openTask();
  const prompt = { id: 'q', conversationId: id, status: 'pending' as const, questions: [], createdAtMs: 5 };
  const answer = { drafts: {}, current: 0, conversationId: id, text: '预算多少？\n五万' };
  core.prompts.push(prompt);
  state().keepAnswer('q', answer);
  await vi.advanceTimersByTimeAsync(1000);
  const later = async () => (await openWindow(core, storage)).state();
  expect((await later()).composerDrafts).toEqual({});
  core.prompts.pop();
  expect((await later()).composerDrafts[id]?.text).toBe(answer.text);

  // One that the user has sent is no draft.
  state().keepAnswer('q', answer);
  await state().refreshAskUser();
  expect(state().composerDrafts).toEqual({});
});
