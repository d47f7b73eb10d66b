import type { BillingSnapshot } from '#shared/account/billing';
import { useBridgeValue } from '../bridge/use-bridge-value.ts';
import { zarn } from '../bridge/zarn.ts';

const LOADING: BillingSnapshot = { points: 0, loading: true, updatedAt: 0 };

/** The account's current points and membership. */
export function useBillingSnapshot(): BillingSnapshot {
  return useBridgeValue(zarn.billing.getBalance, zarn.billing.onChanged) ?? LOADING;
}
