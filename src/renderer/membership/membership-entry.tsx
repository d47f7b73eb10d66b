/*
 * Offers a button that opens the membership dialog, based on the billing snapshot.
 */
import { Gem } from 'lucide-react';
import { requestMembershipModal } from './membership-modal.tsx';
import { activeMemberOf, isMembershipKnown } from './membership.ts';
import { useBillingSnapshot } from './use-billing-snapshot.ts';
import styles from './membership-entry.module.css';

/** The subscribe button, shown only to non-members. */
export function MembershipEntry() {
  const snapshot = useBillingSnapshot();
  // Loading and unknown states also hide the button, so that a member doesn't see it before the
  // membership is known.
  if (snapshot.loading || !isMembershipKnown(snapshot) || activeMemberOf(snapshot)) return null;
  return (
    <button type="button" className={styles.entry} aria-label="订阅会员" onClick={requestMembershipModal}>
      <Gem aria-hidden />
      订阅会员
    </button>
  );
}
