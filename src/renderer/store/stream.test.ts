import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openTask } from './testing/open-window.ts';
import { ScriptedTurn } from './testing/scripted-core.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('updates only the run that an event belongs to', async () => {
  const { core, state, store, id } = await openTask();
  const other = core.addConversation('另一个');
  await state().refreshConversations();
  await state().sendMessage('一');
  await state().sendMessage('二', {}, {}, other.id);
  const before = state();
  const changes = vi.fn();
  store.subscribe(changes);

  const turn = core.lastTurn(id);
  for (let piece = 0; piece < 100; piece += 1) turn.emit({ type: 'delta', text: '字' });
  await vi.advanceTimersByTimeAsync(20);
  expect(changes).toHaveBeenCalledOnce();
  expect(state().runs[id]?.output).toBe('字'.repeat(100));
  const { runs, ...rest } = state();
  expect(runs[other.id]).toBe(before.runs[other.id]);
  for (const [field, value] of Object.entries(rest)) expect(value).toBe(before[field as keyof typeof rest]);
});

/** A file that arrives after its turn has ended. */
async function handOverLate(turn: ScriptedTurn) {
  const block = { type: 'file' as const, name: 'a.md', url: '/w/a.md' };
  turn.answer.blocks.push(block);
  turn.emit({ type: 'file', block });
  await vi.advanceTimersByTimeAsync(20);
  return { id: turn.answer.id, blocks: expect.arrayContaining([block]) };
}

it('places a late file in its own turn after the next turn has started', async () => {
  const { core, state, id } = await openTask();
  await state().sendMessage('一');
  const turn = core.lastTurn(id).emit({ type: 'delta', text: '写好了' }).emit({ type: 'done' });
  await state().sendMessage('二');
  // The history that is being read doesn't have the file yet.
  core.onReadHistory = () => new Promise((resolve) => setTimeout(resolve, 5));
  void state().refreshConversationMessages(id);
  const answer = await handOverLate(turn);
  expect(state().messages[id]).toContainEqual(expect.objectContaining(answer));
  expect(state().runs[id]).toMatchObject({ runId: core.lastTurn(id).runId, files: [] });
});

it('shows a file that arrives after a scheduled run has ended', async () => {
  const { core, state, id } = await openTask();
  const turn = new ScriptedTurn(core, 'scheduled', id, '写简报', { permissionProfile: 'full_access' });
  turn.emit({ type: 'lifecycle', phase: 'started', startedAt: Date.now() });
  turn.store({ type: 'delta', text: '写好了' }).emit({ type: 'done' });
  await vi.advanceTimersByTimeAsync(20);
  const answer = await handOverLate(turn);
  expect(state().messages[id]).toContainEqual(expect.objectContaining(answer));
});

it('shows the question of a silent scheduled run as soon as the agent has stored it', async () => {
  const { core, state, id } = await openTask();
  const turn = new ScriptedTurn(core, 'scheduled', id, '写简报', { permissionProfile: 'full_access' });
  const stored = core.historyOf(id).splice(-2);
  turn.emit({ type: 'lifecycle', phase: 'started', startedAt: Date.now() });
  await state().refreshConversationMessages(id);
  const question = expect.objectContaining({ id: 'scheduled:user' });
  expect(state().messages[id] ?? []).not.toContainEqual(question);

  core.historyOf(id).push(...stored);
  await vi.advanceTimersByTimeAsync(1000);
  expect(state().messages[id]).toContainEqual(question);
  const read = vi.fn();
  core.onReadHistory = read;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(read).not.toHaveBeenCalled();
});

it('shows that the agent has refused a phone turn beside a turn of this window', async () => {
  const { core, state, id } = await openTask();
  await state().sendMessage('一');
  core.lastTurn(id).emit({ type: 'delta', text: '写' });
  const refused = new ScriptedTurn(core, 'phone', id, '二', { permissionProfile: 'default' });
  const [message] = core.historyOf(id).splice(-2);
  refused.emit({ type: 'message', message: message! }).emit({ type: 'error', error: '上一轮任务还在进行' });
  await vi.advanceTimersByTimeAsync(20);
  const answer = state().messages[id]!.find((each) => each.id === `${refused.runId}:assistant`);
  expect(answer).toMatchObject({ outcome: 'error', blocks: [{ text: '上一轮任务还在进行' }] });
});

it('shows the answer of a phone turn that ends beside a turn of this window', async () => {
  const { core, state, id } = await openTask();
  await state().sendMessage('一');
  const own = core.lastTurn(id).emit({ type: 'delta', text: '写' });
  new ScriptedTurn(core, 'phone', id, '二', { permissionProfile: 'default' })
    .store({ type: 'delta', text: '手机的答案' })
    .emit({ type: 'done' });
  await vi.advanceTimersByTimeAsync(20);
  expect(JSON.stringify(state().messages[id])).toContain('手机的答案');
  expect(state().runs[id]).toMatchObject({ runId: own.runId, output: '写' });
});
