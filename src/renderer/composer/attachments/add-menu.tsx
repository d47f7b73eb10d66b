import { Paperclip, Plus, Sparkle } from 'lucide-react';
import type { ReactNode } from 'react';
import { ORVASH_PAGE, reportClick } from '../../analytics/index.ts';
import { Menu, MenuItem } from '../../ui/menu.tsx';
import styles from './attachments.module.css';

interface AddMenuProps {
  pickingFiles: boolean;
  showSkills: boolean;
  onOpen(): void;
  onPickFiles(): void;
  onOpenSkills(): void;
  /** Further items. */
  children?: ReactNode;
}

export function AddMenu({ pickingFiles, showSkills, onOpen, onPickFiles, onOpenSkills, children }: AddMenuProps) {
  function open(): void {
    reportClick(ORVASH_PAGE.chat, { aid: 'add_click', text: '添加+' });
    onOpen();
  }

  return (
    <Menu
      side="top"
      onOpenChange={(isOpen) => isOpen && open()}
      trigger={
        <button
          type="button"
          className={styles.add}
          title="添加到对话"
          aria-label="添加到对话"
          data-testid="composer-add"
        >
          <Plus />
        </button>
      }
    >
      <MenuItem icon={<Paperclip />} disabled={pickingFiles} onSelect={onPickFiles}>
        {pickingFiles ? '正在选择…' : '添加文件'}
      </MenuItem>
      {showSkills && (
        <MenuItem icon={<Sparkle />} onSelect={onOpenSkills}>
          技能
        </MenuItem>
      )}
      {children}
    </Menu>
  );
}
