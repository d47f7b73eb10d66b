import type { BillingSnapshot, OrderRecordsPage, RoundCostPush } from '../account/billing.ts';
import { operation, push } from './define.ts';

export const billing = {
  /** Returns the cached balance. If it is stale, a refresh follows as a `changed` push. */
  getBalance: operation<() => Promise<BillingSnapshot>>(),
  /** `source` identifies the caller in the log. */
  getOrderRecords: operation<(pageNo?: number, pageSize?: number, source?: string) => Promise<OrderRecordsPage>>(),
  /** Opens the membership checkout page. */
  openCheckout: operation<() => Promise<void>>(),

  changed: push<BillingSnapshot>(),
  roundCost: push<RoundCostPush>(),
};
