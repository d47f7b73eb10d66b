import styles from './toggle.module.css';

interface ToggleProps {
  /** Links the toggle to an external label. */
  id?: string;
  /** The accessible name, if there is no external label. */
  label?: string;
  title?: string;
  /** Undefined while the state is unknown, which disables the toggle. */
  checked: boolean | undefined;
  disabled?: boolean;
  onChange(checked: boolean): void;
}

/** An on/off switch. */
export function Toggle({ id, label, title, checked, disabled, onChange }: ToggleProps) {
  return (
    <button
      type="button"
      id={id}
      role="switch"
      aria-checked={checked ?? 'mixed'}
      aria-label={label}
      title={title ?? (checked === undefined ? '状态未知' : checked ? '关闭' : '开启')}
      // Screen readers add the title, which says what a click does, to the state: "on, turn off".
      aria-description={checked === undefined ? undefined : ''}
      disabled={disabled || checked === undefined}
      className={styles.toggle}
      onClick={() => onChange(!checked)}
    />
  );
}
