import type { BillingSnapshot, OrderRecordsPage, RoundCost } from '../account/billing.ts';
import { operation, push } from './define.ts';

export const billing = {
  /** What is known now; when that is old, the new state follows as a push. */
  getBalance: operation<() => Promise<BillingSnapshot>>(),
  /** `source` names the asking place in the log. */
  getOrderRecords: operation<(pageNo?: number, pageSize?: number, source?: string) => Promise<OrderRecordsPage>>(),
  /** Opens the page on which the account buys a membership. */
  openCheckout: operation<() => Promise<void>>(),

  changed: push<BillingSnapshot>(),
  roundCost: push<RoundCost>(),
};
