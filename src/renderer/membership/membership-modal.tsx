/*
 * Keeps the open flag in a store at module level, so that code outside the component can open the
 * dialog through requestMembershipModal. The content is mounted only while the flag is set, so
 * each opening starts MembershipOverview afresh.
 */
import { create } from 'zustand';
import { userSwitch } from '../store/index.ts';
import { CloseButton } from '../ui/close-button.tsx';
import { lazyComponent } from '../ui/lazy-component.ts';
import { ModalShell } from '../ui/modal-shell.tsx';
import styles from './membership-modal.module.css';

const MembershipOverview = lazyComponent(async () => (await import('./membership-overview.tsx')).MembershipOverview);

const useMembershipModal = create(() => ({ isOpen: false }));
// Closes the dialog as part of the reset for a change of user, so that it doesn't stay up for the
// next account.
userSwitch.register({ reset: close });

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
      <ModalShell raised width={480} label="会员与点数" onClose={close}>
        <h2 className={styles.title}>会员与点数</h2>
        <CloseButton onClose={close} />
        <div className={styles.membership} data-testid="membership">
          <MembershipOverview source="membership" />
        </div>
      </ModalShell>
    )
  );
}
