/*
 * Renders one billing snapshot as a balance line, a package area and the recent records. The data
 * comes in through useBillingSnapshot; the focus handler merely asks for a new balance and ignores
 * both the answer and a failure. isMembershipKnown decides how much is shown: until it holds, the
 * balance reads as a dash and the packages are left out, so that missing data doesn't look like an
 * empty account.
 */
import { useEffect } from 'react';
import type { BillingSnapshot } from '#shared/account/billing';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { LoadingState } from '../ui/page/page-state.tsx';
import { activeMemberOf, formatPoints, getMembershipSummary, isMembershipKnown } from './membership.ts';
import { RecentOrderRecords } from './order-records.tsx';
import { PackageArea } from './package-area.tsx';
import { useBillingSnapshot } from './use-billing-snapshot.ts';
import styles from './membership-overview.module.css';

/** The account's balance, packages and recent records. `source` names the caller in the core's log. */
export function MembershipOverview({ source }: { source: string }) {
  const snapshot = useBillingSnapshot();

  useEffect(() => {
    // The user may be returning from a purchase. The new balance arrives as a push.
    const refresh = () => void zarn.billing.getBalance().catch(() => undefined);
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, []);

  // A reload of a snapshot that is already known keeps the content mounted. Replacing it with the
  // loading state would also close a records dialog that is open below it.
  if (snapshot.loading && !isMembershipKnown(snapshot)) {
    return <LoadingState />;
  }
  const { displayPoints, points, error, privilegeList = [], tamselPremium = {} } = snapshot;
  // The service returns an empty record for an account without a premium membership.
  const tamsel = Object.keys(tamselPremium).length > 0 ? tamselPremium : undefined;
  return (
    <>
      <Balance snapshot={snapshot} />
      {error !== undefined && (
        <p className={styles.failure} role="alert">
          点数暂时无法更新，请稍后再看
        </p>
      )}
      {isMembershipKnown(snapshot) && <PackageArea privilegeList={privilegeList} points={points} tamsel={tamsel} />}
      <RecentOrderRecords source={source} balance={displayPoints} />
    </>
  );
}

/**
 * The dash means that the points are not known, while 0 can also stand for a known snapshot
 * without displayPoints. An active member gets the quiet button, but the click does the same for
 * everyone.
 */
function Balance({ snapshot }: { snapshot: BillingSnapshot }) {
  const { label, action } = getMembershipSummary(snapshot);
  const buy = () => void zarn.billing.openCheckout().catch(() => showToast('无法打开购买页面，请重试', 3000));
  return (
    <div className={styles.balance}>
      <div className={styles.label}>{isMembershipKnown(snapshot) && label}</div>
      <div className={styles.points}>
        {isMembershipKnown(snapshot) ? formatPoints(snapshot.displayPoints ?? 0) : '—'}
        <small>可用点数</small>
      </div>
      <Button kind={activeMemberOf(snapshot) ? 'quiet' : 'primary'} onClick={buy}>
        {action}
      </Button>
    </div>
  );
}
