import type { ReactNode } from 'react';
import styles from './setting-row.module.css';

interface SettingRowProps {
  label: string;
  hint?: ReactNode;
  /** What is wrong with its value; stands in place of the hint. */
  error?: string;
  /** The id of the control, when it is a field of its own. */
  controlId?: string;
  children: ReactNode;
}

/** A setting: what it is on the left, what it can be on the right. */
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
