import { LogOut, Settings } from 'lucide-react';
import { useState } from 'react';
import { useAuthStore } from '../store/index.ts';
import { UserAvatar } from '../ui/avatar.tsx';
import { Menu, MenuItem, MenuSeparator } from '../ui/menu.tsx';
import { LogoutDialog } from './logout-dialog.tsx';
import styles from './account-row.module.css';

export function AccountRow({ onSettings }: { onSettings(): void }) {
  const user = useAuthStore(({ status }) => (status?.phase === 'authenticated' ? status.session.user : undefined));
  const [isLeaving, setLeaving] = useState(false);
  const name = (user?.displayName ?? user?.nickname)?.trim() || '我的账号';
  return (
    <div className={styles.row}>
      <Menu
        side="top"
        trigger={
          <button type="button" className={styles.account} aria-label={`账号：${name}`}>
            <UserAvatar src={user?.picture} name={name} />
            <span className={styles.name}>{name}</span>
          </button>
        }
      >
        <MenuItem icon={<Settings />} onSelect={onSettings}>
          设置
        </MenuItem>
        <MenuSeparator />
        <MenuItem icon={<LogOut />} onSelect={() => setLeaving(true)}>
          退出登录
        </MenuItem>
      </Menu>
      <button type="button" className={styles.settings} aria-label="设置" title="设置" onClick={onSettings}>
        <Settings />
      </button>
      {isLeaving && <LogoutDialog onClose={() => setLeaving(false)} />}
    </div>
  );
}
