import type { BillingSnapshot, OrderRecordsPage, RoundCost } from '../account/billing.ts';

export interface BillingOperations {
  /** What is known now; when that is old, the new state follows as a push. */
  getBalance(): Promise<BillingSnapshot>;
  /** `source` names the asking place in the log. */
  getOrderRecords(pageNo?: number, pageSize?: number, source?: string): Promise<OrderRecordsPage>;
  /** Opens the page on which the account buys a membership. */
  openCheckout(): Promise<void>;
}

export interface BillingPushes {
  changed: BillingSnapshot;
  roundCost: RoundCost;
}
