import type { BillingSnapshot } from '#shared/account/billing';
import { singleFlight } from '#shared/lib/async';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';

const LOADING: BillingSnapshot = { points: 0, loading: true, updatedAt: 0 };

/** One request for all that the window shows when it opens. */
const read = singleFlight(zarn.billing.getBalance);

/** The account's current points and membership. */
export function useBillingSnapshot(): BillingSnapshot {
  return useBridgeValue(read, zarn.billing.onChanged) ?? LOADING;
}
