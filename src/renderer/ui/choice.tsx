import { useId } from 'react';
import styles from './choice.module.css';

interface ChoiceProps<T extends string> {
  label: string;
  options: readonly { value: T; label: string }[];
  /** Undefined until the user has chosen. */
  value: NoInfer<T> | undefined;
  disabled?: boolean;
  onChange(value: NoInfer<T>): void;
}

/** A segmented control for choosing one of a few values. */
export function Choice<T extends string>({ label, options, value, disabled, onChange }: ChoiceProps<T>) {
  const name = useId();
  return (
    <div className={styles.choice} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} className={styles.option}>
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            disabled={disabled}
            onChange={() => onChange(option.value)}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
