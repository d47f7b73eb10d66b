import { Shield } from 'lucide-react';
import { useState } from 'react';
import type { PermissionProfile } from '#shared/chat/permission';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { FULL_ACCESS_PROFILE, PERMISSION_PROFILES } from './permission-profiles.ts';
import { PickerButton } from './picker-button.tsx';

interface PermissionSelectProps {
  value: PermissionProfile;
  disabled: boolean;
  onChange(profile: PermissionProfile): void;
}

/** Selects what the agent may do without asking. */
export function PermissionSelect({ value, disabled, onChange }: PermissionSelectProps) {
  const [isConfirming, setConfirming] = useState(false);

  function choose(profile: PermissionProfile) {
    if (profile === value) return;
    if (profile === FULL_ACCESS_PROFILE) setConfirming(true);
    else onChange(profile);
  }

  const label = PERMISSION_PROFILES.find(({ id }) => id === value)?.label;
  return (
    <>
      <Menu
        side="top"
        trigger={
          <PickerButton
            icon={<Shield />}
            hidesLabel
            // A long name next to it must not truncate the permission label.
            style={{ flexShrink: 0 }}
            disabled={disabled}
            title="权限档位"
            aria-label={`权限档位：${label}`}
            data-testid="composer-permission"
          >
            {label}
          </PickerButton>
        }
      >
        {PERMISSION_PROFILES.map((profile) => (
          <MenuItem
            key={profile.id}
            hint={profile.desc}
            checked={profile.id === value}
            onSelect={() => choose(profile.id)}
          >
            {profile.label}
          </MenuItem>
        ))}
      </Menu>
      {isConfirming && (
        <FullAccessConfirmDialog
          onConfirm={() => {
            setConfirming(false);
            onChange(FULL_ACCESS_PROFILE);
          }}
          onClose={() => setConfirming(false)}
        />
      )}
    </>
  );
}

function FullAccessConfirmDialog({ onConfirm, onClose }: { onConfirm(): void; onClose(): void }) {
  return (
    <ConfirmModal
      danger
      title="允许完全访问？"
      desc="这个任务里，助手可以不经询问就运行任何命令、访问网络，并修改或删除这台电脑上的文件。"
      confirmText="允许"
      onConfirm={onConfirm}
      onClose={onClose}
    />
  );
}
