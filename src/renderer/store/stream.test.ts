import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { openTask } from './testing/open-window.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('touches nothing but the run that an event belongs to', async () => {
  const { core, state, store, id } = await openTask();
  const other = core.addConversation('另一个');
  await state().refreshConversations();
  await state().sendMessage('一');
  await state().sendMessage('二', {}, {}, other.id);
  const before = state();
  const changes = vi.fn();
  store.subscribe(changes);

  const turn = core.lastTurn(id);
  for (let piece = 0; piece < 100; piece += 1) turn.tell({ type: 'delta', text: '字' });
  await vi.advanceTimersByTimeAsync(20);
  expect(changes).toHaveBeenCalledOnce();
  expect(state().runs[id]?.output).toBe('字'.repeat(100));
  const { runs, ...rest } = state();
  expect(runs[other.id]).toBe(before.runs[other.id]);
  for (const [field, value] of Object.entries(rest)) expect(value).toBe(before[field as keyof typeof rest]);
});
