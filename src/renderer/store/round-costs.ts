/*
 * Keeps the points that turns have cost, both in the state and in page storage. A pushed cost is
 * checked, merged into the known ones, trimmed to the limit and then written to both places. The
 * slice starts empty, and a push that finds it still empty merges into the stored costs instead,
 * so that the write does not erase them.
 */
import type { RoundCostPush } from '#shared/account/billing';
import { isPointsNumber } from '#shared/account/membership';
import type { StoreContext } from './context.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

export const ROUND_COST_STORAGE_KEY = 'zarn.round-costs';
/** Two for each turn. They take 0.8 MB of the 5 MB that the page may store for all users of the computer. */
const MAX_ENTRIES = 10_000;

export interface RoundCostsSlice {
  /** Points keyed by `roundCostKey`, in insertion order. */
  roundCosts: Record<string, number>;
  recordRoundCost(cost: RoundCostPush): void;
}

export function roundCostKey(conversationId: string, runId = ''): string {
  return `${conversationId}:${runId}`;
}

export function createRoundCostsSlice({ zarn, storage, get, set }: StoreContext): RoundCostsSlice {
  const recordRoundCost = (cost: RoundCostPush) => {
    const { conversationId, interactionId, syncInteractionId = '', consumedPoints } = cost;
    const conversation = conversationId.trim();
    const runId = interactionId.trim();
    if (!conversation || !runId || !isPointsNumber(consumedPoints)) return;
    // A cost can arrive before the stored ones have been read.
    const shown = get().roundCosts;
    const roundCosts = Object.keys(shown).length > 0 ? shown : readCostMap(storage);
    // Both ids lead to the same cost. Without a sync id, one key is left.
    const keys = [runId, syncInteractionId.trim()].filter(Boolean).map((id) => roundCostKey(conversation, id));
    // A repeated cost ends here, which spares a state change and a write.
    if (keys.every((key) => roundCosts[key] === consumedPoints)) return;

    const costs = { ...roundCosts, ...Object.fromEntries(keys.map((key) => [key, consumedPoints])) };
    // Overwriting a key keeps its old place in the order. With 10,001 keys the slice holds just
    // the first; with 10,000 or fewer it is empty.
    for (const key of Object.keys(costs).slice(0, -MAX_ENTRIES)) delete costs[key];
    set({ roundCosts: costs });
    writeStored(storage, ROUND_COST_STORAGE_KEY, costs);
  };
  zarn.billing.onRoundCost(recordRoundCost);
  return { roundCosts: {}, recordRoundCost };
}

export function readCostMap(storage: PageStorage): Record<string, number> {
  const stored = readStored(storage, ROUND_COST_STORAGE_KEY);
  // typeof gives 'object' for null and arrays too, so both need their own check.
  if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return {};
  return Object.fromEntries(Object.entries(stored).filter(([key, points]) => key && isPointsNumber(points)));
}
