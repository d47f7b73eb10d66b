import { Cloud, Monitor } from 'lucide-react';
import type { Environment } from '#shared/chat/chat';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { PickerButton } from './picker-button.tsx';

const ENVIRONMENTS = [
  { id: '本地', label: '本地', Icon: Monitor },
  { id: '云端', label: '云端', Icon: Cloud },
] as const;

interface EnvSelectProps {
  value: Environment;
  switching: boolean;
  onChange(environment: Environment): void;
}

/** Selects where a new task runs. */
export function EnvSelect({ value, switching, onChange }: EnvSelectProps) {
  const current = ENVIRONMENTS.find(({ id }) => id === value) ?? ENVIRONMENTS[0];
  return (
    <Menu
      side="top"
      disabled={switching}
      trigger={
        <PickerButton
          icon={<current.Icon />}
          style={{ flexShrink: 0, ...(switching && { opacity: 0.65, cursor: 'wait' }) }}
          title={switching ? '正在切换运行环境…' : '选择运行环境'}
          aria-label={`运行环境：${current.label}`}
          data-testid="composer-environment"
        >
          {current.label}
        </PickerButton>
      }
    >
      {ENVIRONMENTS.map(({ id, label, Icon }) => (
        <MenuItem key={id} icon={<Icon />} checked={id === value} onSelect={() => id !== value && onChange(id)}>
          {label}
        </MenuItem>
      ))}
    </Menu>
  );
}
