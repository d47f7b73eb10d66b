import type { ReactNode } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { ModalShell } from './modal-shell.tsx';
import styles from './modal.module.css';

interface MessageModalProps {
  title: string;
  /** Goes before the title. */
  icon?: ReactNode;
  /** Accessible name. Defaults to the title. */
  label?: string;
  width?: number;
  children: ReactNode;
  buttons?: ReactNode;
  /** The error of the dialog's last action. */
  error?: string;
  /** The dialog can't be closed while busy. */
  busy?: boolean;
  onClose?(): void;
}

/** A dialog with a title, content and buttons. */
export function MessageModal({
  title,
  icon,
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
        <h2 className={styles.title}>
          {icon}
          {visibleText(title)}
        </h2>
        <div className={styles.description}>{typeof children === 'string' ? visibleText(children) : children}</div>
        {error && (
          <p className={styles.error} role="alert">
            {visibleText(error)}
          </p>
        )}
        {buttons && <div className={styles.footer}>{buttons}</div>}
      </div>
    </ModalShell>
  );
}
