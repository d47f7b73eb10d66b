/*
 * A dropdown for one string or number, built on Base UI's `Select`. The caller holds the value: a
 * pick goes out through `onChange`, and the trigger and check mark follow the `value` that comes
 * back.
 */
import { Select } from '@base-ui/react/select';
import { Check, ChevronDown } from 'lucide-react';
import styles from './editor.module.css';

interface FieldSelectProps<T> {
  /** The accessible name. */
  label: string;
  value: T;
  options: readonly { value: T; label: string }[];
  width?: number;
  /**
   * Replaces the text on the trigger only. The options keep their own labels.
   */
  displayLabel?: string;
  onChange(value: T): void;
}

export function FieldSelect<T extends string | number>(props: FieldSelectProps<T>) {
  const { label, value, options, width = 92, displayLabel, onChange } = props;
  // A null pick is dropped, since `T` has no null. Without `displayLabel`, a value that is missing
  // from the options shows as itself, so the trigger isn't blank. `modal={false}` leaves the rest
  // of the page usable while the list is open.
  return (
    <Select.Root value={value} modal={false} onValueChange={(picked) => picked !== null && onChange(picked)}>
      <Select.Trigger className={styles.select} style={{ width }} aria-label={label}>
        {displayLabel ?? options.find((option) => option.value === value)?.label ?? String(value)}
        <ChevronDown aria-hidden />
      </Select.Trigger>
      <Select.Portal role="region" aria-label={`${label}选项`}>
        <Select.Positioner className={styles.positioner} alignItemWithTrigger={false} align="start" sideOffset={4}>
          <Select.Popup className={styles.options} aria-label={label}>
            {options.map((option) => (
              <Select.Item key={option.value} value={option.value} className={styles.option}>
                <Select.ItemText>{option.label}</Select.ItemText>
                {option.value === value && <Check aria-hidden />}
              </Select.Item>
            ))}
          </Select.Popup>
        </Select.Positioner>
      </Select.Portal>
    </Select.Root>
  );
}
