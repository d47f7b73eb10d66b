/*
 * Connects the billing requests of the bridge to the service and opens checkout through the
 * platform.
 */
import type { AreaHandlers } from '#shared/bridge/contract';
import type { Platform } from '#shell';
import type { BillingService } from './billing-service.ts';

export interface BillingHandlersDeps {
  billing: BillingService;
  platform: Pick<Platform, 'openExternal'>;
}

export function createBillingHandlers({ billing, platform }: BillingHandlersDeps): AreaHandlers<'billing'> {
  return {
    getBalance() {
      // Not awaited, yet called first: a refresh publishes `loading: true` synchronously, so the
      // returned snapshot already shows it.
      if (billing.isOutdated()) void billing.refresh();
      return billing.getSnapshot();
    },
    getOrderRecords: (pageNo, pageSize, source) => billing.fetchOrderRecords(pageNo, pageSize, source),
    openCheckout: () => platform.openExternal(billing.checkoutUrl()),
  };
}
