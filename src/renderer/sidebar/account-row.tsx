import { Gem, LogOut, Settings } from 'lucide-react';
import { useState } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { UnsavedFirst } from '../dock/view/unsaved-first.tsx';
import { requestMembershipModal } from '../membership/membership-modal.tsx';
import { formatPoints, isMembershipKnown } from '../membership/membership.ts';
import { useBillingSnapshot } from '../membership/use-billing-snapshot.ts';
import { useAuthStore } from '../store/index.ts';
import { UserAvatar } from '../ui/avatar.tsx';
import { Menu, MenuItem, MenuSeparator } from '../ui/menu.tsx';
import { UpdateBadge } from '../updates/update-badge.tsx';
import { useUpdateState } from '../updates/use-update-state.ts';
import { LogoutConfirmDialog } from './logout-confirm-dialog.tsx';
import styles from './account-row.module.css';

export function AccountRow({ onSettings }: { onSettings(): void }) {
  const user = useAuthStore(({ status }) => (status?.phase === 'authenticated' ? status.session.user : undefined));
  const billing = useBillingSnapshot();
  // The badge is redundant while the update notice is shown.
  const isUpdateNoticeShown = useUpdateState()?.notice === 'available';
  const [isLogoutOpen, setLogoutOpen] = useState(false);
  const name = (user?.displayName ?? user?.nickname)?.trim() || '我的账号';
  const points = isMembershipKnown(billing) ? `${formatPoints(billing.displayPoints ?? 0)} 点数` : '';
  return (
    <div className={styles.row}>
      <Menu
        side="top"
        // The core refreshes a stale balance when it is read, and pushes the result.
        onOpenChange={(isOpen) => isOpen && void zarn.billing.getBalance().catch(() => undefined)}
        trigger={
          <button type="button" className={styles.account} aria-label={`账号：${name} ${points}`}>
            <UserAvatar src={user?.picture} name={name} />
            <span className={styles.texts}>
              <span className={styles.name}>{name}</span>
              {points && <span className={styles.points}>{points}</span>}
            </span>
          </button>
        }
      >
        <MenuItem icon={<Gem />} onSelect={requestMembershipModal}>
          会员与点数
        </MenuItem>
        <MenuItem icon={<Settings />} onSelect={onSettings}>
          设置
        </MenuItem>
        <MenuSeparator />
        <MenuItem icon={<LogOut />} onSelect={() => setLogoutOpen(true)}>
          退出登录
        </MenuItem>
      </Menu>
      <button type="button" className={styles.settings} aria-label="设置" title="设置" onClick={onSettings}>
        <Settings />
        {!isUpdateNoticeShown && <UpdateBadge />}
      </button>
      {isLogoutOpen && (
        <UnsavedFirst onCancel={() => setLogoutOpen(false)}>
          <LogoutConfirmDialog onClose={() => setLogoutOpen(false)} />
        </UnsavedFirst>
      )}
    </div>
  );
}
