import { useEffect, useState } from 'react';
import type { BillingSnapshot } from '#shared/account/billing';
import { zarn } from '../bridge/zarn.ts';

/** The account's current points and membership. */
export function useBillingSnapshot(): BillingSnapshot {
  const [snapshot, setSnapshot] = useState<BillingSnapshot>({ points: 0, loading: true, updatedAt: 0 });
  useEffect(() => {
    let isGone = false;
    const unsubscribe = zarn.billing.onChanged(setSnapshot);
    zarn.billing.getBalance().then(
      (answer) => !isGone && setSnapshot(answer),
      () => undefined,
    );
    return () => {
      isGone = true;
      unsubscribe();
    };
  }, []);
  return snapshot;
}
