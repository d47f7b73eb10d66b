/*
 * Feeds turn costs to the slice and checks both the state and what page storage gives back. A push
 * passes through the slice's listener into roundCosts and storage, and opening another window on
 * the same core and storage plays the reload that reads them again. One case builds the slice from
 * stubs instead, because it needs a push to arrive before the stored costs are in the state.
 */
import { expect, it } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import { createRoundCostsSlice, readCostMap, ROUND_COST_STORAGE_KEY } from './round-costs.ts';
import { openWindow } from './testing/open-window.ts';

it('persists turn costs across a reload', async () => {
  const { core, storage, state } = await openWindow();
  const pushCost = (interactionId: string, consumedPoints: number, syncInteractionId?: string) =>
    core.push(IPC.billing.roundCost, { conversationId: 'c', interactionId, syncInteractionId, consumedPoints, at: 1 });
  // A turn with two ids fills two keys, and 0 counts as a cost. The negative amount and the blank
  // id that follow are refused.
  pushCost('run-1', 0, 'sync-1');
  pushCost('run-2', -1);
  pushCost(' ', 5);
  expect(state().roundCosts).toEqual({ 'c:run-1': 0, 'c:sync-1': 0 });
  const known = state().roundCosts;
  pushCost('run-1', 0);
  // toBe compares references: a repeated cost must not replace the record.
  expect(state().roundCosts).toBe(known);

  expect((await openWindow(core, storage)).state().roundCosts).toEqual(known);
});

it('keeps the latest 10,000 entries', async () => {
  const { core, storage } = await openWindow();
  // run-0 to run-9999 fill the limit exactly, so one more entry pushes out the oldest, c:run-0.
  const costs = Object.fromEntries(Array.from({ length: 10_000 }, (_, run) => [`c:run-${run}`, 1]));
  storage.setItem(ROUND_COST_STORAGE_KEY, JSON.stringify(costs));
  const { state } = await openWindow(core, storage);
  core.push(IPC.billing.roundCost, { conversationId: 'c', interactionId: 'later', consumedPoints: 1, at: 1 });
  expect(Object.keys(state().roundCosts)).toHaveLength(10_000);
  expect(state().roundCosts).not.toHaveProperty('c:run-0');
});

it('records the costs of turns that were billed while there was no window', async () => {
  const { core, storage } = await openWindow();
  core.push(IPC.billing.roundCost, { conversationId: 'c', interactionId: 'seen', consumedPoints: 3, at: 1 });
  core.missedCosts = [{ conversationId: 'c', interactionId: 'missed', consumedPoints: 5, at: 2 }];
  const { state } = await openWindow(core, storage);
  expect(state().roundCosts).toEqual({ 'c:seen': 3, 'c:missed': 5 });
});

it('keeps the stored costs if another arrives before they have been read', () => {
  const items = new Map([[ROUND_COST_STORAGE_KEY, '{"c:r":3}']]);
  const storage = { getItem: (key: string) => items.get(key) ?? null, setItem: items.set.bind(items) };
  let push = (_cost: object) => {};
  const zarn = { billing: { onRoundCost: (listener: typeof push) => void (push = listener) } };
  // This get goes on returning an empty record, so the push has to fall back to storage, or
  // writing c:s would drop c:r.
  createRoundCostsSlice({ zarn, storage, get: () => ({ roundCosts: {} }), set() {} } as never);
  push({ conversationId: 'c', interactionId: 's', consumedPoints: 5 });
  expect(readCostMap(storage as never)).toEqual({ 'c:r': 3, 'c:s': 5 });
});

// In the last row the negative number, the string and the empty key are dropped, and the valid
// entry survives.
it.each([
  ['[1]', {}],
  ['{"c:r"', {}],
  ['{"c:r":3,"c:s":-1,"c:t":"4","":5}', { 'c:r': 3 }],
])('parses the stored value %s', async (stored, costs) => {
  const { core, storage } = await openWindow();
  storage.setItem(ROUND_COST_STORAGE_KEY, stored);
  expect((await openWindow(core, storage)).state().roundCosts).toEqual(costs);
});
