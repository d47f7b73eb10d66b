import type { ReactNode } from 'react';
import { ModalShell } from './modal-shell.tsx';
import styles from './modal.module.css';

interface MessageModalProps {
  title: string;
  /** What a screen reader calls it in place of the title. */
  label?: string;
  width?: number;
  children: ReactNode;
  buttons?: ReactNode;
  /** Why the dialog's last action failed. */
  error?: string;
  /** While its action runs, the dialog can't be left. */
  busy?: boolean;
  onClose?(): void;
}

/** A title, what there is to say or to enter, and the buttons. */
export function MessageModal({
  title,
  label = title,
  width = 412,
  children,
  buttons,
  error,
  busy,
  onClose,
}: MessageModalProps) {
  return (
    <ModalShell width={width} label={label} onClose={() => !busy && onClose?.()}>
      <div className={styles.message}>
        <h2 className={styles.title}>{title}</h2>
        <div className={styles.description}>{children}</div>
        {error && (
          <p className={styles.error} role="alert">
            {error}
          </p>
        )}
        {buttons && <div className={styles.footer}>{buttons}</div>}
      </div>
    </ModalShell>
  );
}
