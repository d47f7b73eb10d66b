import type { ModelOption } from '#shared/agent/runtime';
import { AUTO_MODEL_ID } from '../store/models.ts';
import { Menu, MenuItem } from '../ui/menu.tsx';
import { ModelIcon } from './model-icon.tsx';
import { PickerButton } from './picker-button.tsx';
import styles from './model-select.module.css';

interface ModelSelectProps {
  /** A model's id, or "auto". */
  value: string;
  /** Must not be empty. */
  models: ModelOption[];
  disabled: boolean;
  onOpen(): void;
  onChange(modelId: string): void;
}

export function ModelSelect({ value, models, disabled, onOpen, onChange }: ModelSelectProps) {
  const selectable = models.filter((model) => !model.gray);
  const selected = selectable.find(({ id }) => id === (value === 'auto' ? AUTO_MODEL_ID : value));
  const { label } = selected ?? selectable[0] ?? models[0]!;
  return (
    <Menu
      side="top"
      align="end"
      onOpenChange={(isOpen) => isOpen && onOpen()}
      trigger={
        <PickerButton disabled={disabled} title={label} aria-label={`选择模型：${label}`} data-testid="composer-model">
          {label}
        </PickerButton>
      }
    >
      {models.map((model) => (
        <MenuItem
          key={model.id}
          icon={<ModelIcon model={model} />}
          title={model.gray ? model.disabledReason || '灰度中，暂不可选' : model.description || model.label}
          hint={model.gray && (model.disabledReason || '灰度中，暂不可选')}
          checked={model === selected}
          disabled={model.gray}
          onSelect={() => onChange(model.id)}
        >
          {model.label}
          {model.rate && <small className={styles.rate}>{model.rate}</small>}
        </MenuItem>
      ))}
    </Menu>
  );
}
