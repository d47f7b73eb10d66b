import { MembershipOverview } from '../membership/membership-overview.tsx';
import { useAuthStore } from '../store/index.ts';
import { UserAvatar } from '../ui/avatar.tsx';
import styles from './account-settings.module.css';

export function AccountSettings() {
  const user = useAuthStore(({ status }) => (status?.phase === 'authenticated' ? status.session.user : undefined));
  const name = (user?.displayName ?? user?.nickname)?.trim() || '我的账号';
  return (
    <>
      <div className={styles.user}>
        <UserAvatar src={user?.picture} name={name} />
        {name}
      </div>
      <MembershipOverview source="settings" />
    </>
  );
}
