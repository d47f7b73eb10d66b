import { ChevronDown, GitBranch } from 'lucide-react';
import type { ReviewBranch, ReviewBranchList } from '#shared/files/review';
import { Menu, MenuItem, MenuSeparator } from '../ui/menu.tsx';
import styles from './code-review-pane.module.css';

interface BranchMenuProps {
  branches: ReviewBranchList;
  disabled: boolean;
  onSwitch(checkoutRef: string): void;
}

export function BranchMenu({ branches: { current, local, remote }, disabled, onSwitch }: BranchMenuProps) {
  const renderBranch = ({ name, checkoutRef }: ReviewBranch) => (
    <MenuItem key={checkoutRef} checked={name === current} onSelect={() => name !== current && onSwitch(checkoutRef)}>
      {name}
    </MenuItem>
  );
  // A new repository has no branch until its first commit.
  if (local.length + remote.length === 0) return null;
  return (
    <Menu
      trigger={
        <button type="button" className={styles.branch} title="切换分支" disabled={disabled}>
          <GitBranch className={styles.glyph} />
          <span>{current || '切换分支'}</span>
          <ChevronDown className={styles.chevron} />
        </button>
      }
    >
      {local.map(renderBranch)}
      {local.length > 0 && remote.length > 0 && <MenuSeparator />}
      {remote.map(renderBranch)}
    </Menu>
  );
}
