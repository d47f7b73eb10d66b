import type { ReactNode } from 'react';
import { Toggle } from '../ui/toggle.tsx';
import styles from './setting-row.module.css';

interface SettingRowProps {
  label: string;
  hint?: ReactNode;
  /** Validation error, shown instead of the hint. */
  error?: string;
  /** The id of the control that the label is for, if any. */
  controlId?: string;
  children: ReactNode;
}

interface ToggleSectionProps {
  title: string;
  desc: string;
  /** Undefined while the state is unknown. */
  checked: boolean | undefined;
  /** A change is being saved. */
  busy?: boolean;
  /** The switch's element id. */
  toggleTestid: string;
  onChange(checked: boolean): void;
}

export function ToggleSection({ title, desc, checked, busy, toggleTestid, onChange }: ToggleSectionProps) {
  return (
    <SettingRow label={title} hint={desc} controlId={toggleTestid}>
      <Toggle id={toggleTestid} checked={checked} disabled={busy} onChange={onChange} />
    </SettingRow>
  );
}

/** A setting with its label on the left and its control on the right. */
export function SettingRow({ label, hint, error, controlId, children }: SettingRowProps) {
  return (
    <div className={styles.row}>
      <label className={styles.label} htmlFor={controlId}>
        {label}
        {error ? (
          <small className={styles.error} role="alert">
            {error}
          </small>
        ) : (
          hint && <small>{hint}</small>
        )}
      </label>
      <div className={styles.control}>{children}</div>
    </div>
  );
}
