import styles from './toggle.module.css';

interface ToggleProps {
  /** Links the toggle to an external label. */
  id: string;
  checked: boolean;
  disabled?: boolean;
  onChange(checked: boolean): void;
}

/** An on/off switch. */
export function Toggle({ id, checked, disabled, onChange }: ToggleProps) {
  return (
    <button
      type="button"
      id={id}
      role="switch"
      aria-checked={checked}
      title={checked ? '关闭' : '开启'}
      disabled={disabled}
      className={styles.toggle}
      onClick={() => onChange(!checked)}
    />
  );
}
