import type { ReactNode } from 'react';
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
