import { expect, it } from 'vitest';
import { ZarnError } from '#shared/lib/errors';
import { openTask } from './testing/open-window.ts';
import { ScriptedTurn, type ScriptedCore } from './testing/scripted-core.ts';

function store(core: ScriptedCore, id: string, from: number, to: number): void {
  for (let index = from; index <= to; index += 1) {
    const turn = new ScriptedTurn(core, `old-${index}`, id, `问题 ${index}`, { permissionProfile: 'default' });
    turn.store({ type: 'delta', text: `回答 ${index}` }).store({ type: 'done' });
    turn.answer.createdAt = index * 1000;
    core.historyOf(id).at(-2)!.createdAt = index * 1000;
  }
}

/** A task with nine turns, of which only the latest page is loaded. */
async function openLongTask() {
  const window = await openTask();
  const { core, state, id } = window;
  core.pageLength = 4;
  store(core, id, 1, 9);
  await state().refreshConversationMessages(id);
  const shown = () => [...new Set(state().messages[id]?.map((message) => message.id.split(':')[0]))].join(' ');
  return { ...window, shown, paging: () => state().historyPaging[id] };
}

it('loads older pages up to the beginning', async () => {
  const { core, state, id, shown, paging } = await openLongTask();
  expect(shown()).toBe('old-8 old-9');
  await Promise.all([state().loadOlderMessages(id), state().loadOlderMessages(id)]);
  expect(shown()).toBe('old-6 old-7 old-8 old-9');

  // Paging continues past a page that has no user message.
  core.pageLength = 1;
  await state().loadOlderMessages(id);
  expect(shown()).toBe('old-5 old-6 old-7 old-8 old-9');

  core.pageLength = 100;
  await state().loadOlderMessages(id);
  expect(shown()).toBe('old-1 old-2 old-3 old-4 old-5 old-6 old-7 old-8 old-9');
  expect(paging()).toMatchObject({ hasMore: false, cursor: null, loading: false });
  const { messages } = state();
  await state().refreshConversationMessages(id);
  expect(state().messages).toBe(messages);
});

it('reads a task again, as a whole, if the list tells later that it is a team task', async () => {
  const { core, state, shown } = await openLongTask();
  core.conversations[0]!.expertType = 'team';
  await state().refreshConversations();
  await expect.poll(shown).toMatch(/^old-1 .* old-9$/);
});

it('leaves no gap when many turns were added elsewhere', async () => {
  const { core, state, id, shown } = await openLongTask();
  store(core, id, 10, 15);
  let answer = () => {};
  core.onReadHistory = () => new Promise((resolve) => (answer = resolve));
  const older = state().loadOlderMessages(id);
  await Promise.resolve();
  core.onReadHistory = () => {};
  await state().refreshConversationMessages(id);
  answer();
  await older;
  while (state().historyPaging[id]?.hasMore) await state().loadOlderMessages(id);
  expect(shown().split(' ')).toHaveLength(15);
});

it('reports a page that fails to load and keeps the loaded messages', async () => {
  const { core, state, id, shown, paging } = await openLongTask();
  core.onReadHistory = () => Promise.reject(new Error('连接断开'));
  await state().loadOlderMessages(id);
  await state().refreshConversationMessages(id);
  expect(paging()).toMatchObject({ error: '连接断开', loading: false, hasMore: true });
  expect(shown()).toBe('old-8 old-9');

  // The agent rewrote the history, so the old cursor is invalid.
  const failures = [new ZarnError('游标失效', 'FRAMEWORK_INVALID_HISTORY_CURSOR')];
  core.onReadHistory = () => {
    const failure = failures.pop();
    if (failure) throw failure;
  };
  await state().loadOlderMessages(id);
  expect([paging()?.error, paging()?.hasMore]).toEqual([undefined, true]);
  await state().loadOlderMessages(id);
  expect(shown()).toBe('old-6 old-7 old-8 old-9');
});
