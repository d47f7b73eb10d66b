import { useEffect } from 'react';
import { create } from 'zustand';
import type { BillingSnapshot, PrivilegePackage } from '#shared/account/billing';
import { isActivePackage } from '#shared/account/membership';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { Button } from '../ui/button.tsx';
import { CloseButton } from '../ui/close-button.tsx';
import { ModalShell } from '../ui/modal-shell.tsx';
import { Spinner } from '../ui/spinner.tsx';
import {
  activeMemberOf,
  formatPoints,
  formatTamselExpireDate,
  getMembershipSummary,
  isMembershipKnown,
  packageRemaining,
  packageTotal,
} from './membership.ts';
import { OrderRecords } from './order-records.tsx';
import { useBillingSnapshot } from './use-billing-snapshot.ts';
import styles from './membership-modal.module.css';

const useMembershipModal = create(() => ({ isOpen: false }));

/** Opens the dialog with the account's membership, points and purchase link. */
export function requestMembershipModal(): void {
  useMembershipModal.setState({ isOpen: true });
}

function close(): void {
  useMembershipModal.setState({ isOpen: false });
}

export function MembershipModal() {
  const isOpen = useMembershipModal((state) => state.isOpen);
  return (
    isOpen && (
      <ModalShell width={480} label="会员与点数" onClose={close}>
        <Membership />
      </ModalShell>
    )
  );
}

function Membership() {
  const snapshot = useBillingSnapshot();

  useEffect(() => {
    // The user may be returning from a purchase. The new balance arrives as a push.
    const refresh = () => void zarn.billing.getBalance().catch(() => undefined);
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, []);

  return (
    <div className={styles.membership} data-testid="membership">
      <h2 className={styles.title}>会员与点数</h2>
      <CloseButton onClose={close} />
      {snapshot.loading && !isMembershipKnown(snapshot) ? (
        <p className={styles.state} role="status">
          <Spinner /> 正在加载
        </p>
      ) : (
        <Balance snapshot={snapshot} />
      )}
      <h3 className={styles.heading}>点数明细</h3>
      {/* Reloads the records when the balance changes. */}
      {snapshot.updatedAt > 0 && <OrderRecords key={snapshot.displayPoints} />}
    </div>
  );
}

function Balance({ snapshot }: { snapshot: BillingSnapshot }) {
  const { displayPoints = 0, points, error, privilegeList = [], tamselPremium } = snapshot;
  const { label, action } = getMembershipSummary(snapshot);
  const expireTime = tamselPremium?.subscriptionExpireTime;

  async function buy(): Promise<void> {
    try {
      await zarn.billing.openCheckout();
    } catch {
      showToast('无法打开购买页面', 3000);
    }
  }

  return (
    <>
      <div className={styles.balance}>
        <div>
          <div className={styles.label}>{label}</div>
          {expireTime && <small>到期日期: {formatTamselExpireDate(expireTime)}</small>}
        </div>
        <div className={styles.points}>
          {isMembershipKnown(snapshot) ? formatPoints(displayPoints) : '—'}
          <small>剩余点数</small>
        </div>
        <Button kind={activeMemberOf(snapshot) ? 'quiet' : 'primary'} onClick={() => void buy()}>
          {action}
        </Button>
      </div>
      {error !== undefined && (
        <p className={styles.failure} role="alert">
          点数暂时无法更新，请稍后再看
        </p>
      )}
      {privilegeList.filter(isActivePackage).map((entry, index) => (
        <Package key={entry.privilegeId ?? index} entry={entry} points={points} />
      ))}
    </>
  );
}

function Package({ entry, points }: { entry: PrivilegePackage; points: number }) {
  const total = packageTotal(entry);
  const remaining = packageRemaining(entry, points);
  const share = Math.min(100, Math.max(0, Math.round((remaining / total) * 100)));
  return (
    <div className={styles.package}>
      <span>{entry.privilegeName?.trim() || '标准包'}</span>
      <span>
        剩余 {formatPoints(remaining)}
        {total > 0 && ` / ${formatPoints(total)}`}
      </span>
      {total > 0 && <meter className={styles.meter} min={0} max={100} value={share} aria-label="剩余点数" />}
    </div>
  );
}
