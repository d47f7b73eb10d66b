import { Dialog } from '@base-ui/react/dialog';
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
  /** A screen reader reads a form field by field, and anything else together with the title. */
  hasForm?: boolean;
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
  hasForm,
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
        {hasForm ? (
          <div className={styles.description}>{children}</div>
        ) : (
          <Dialog.Description className={styles.description} render={<div />}>
            {typeof children === 'string' ? visibleText(children) : children}
          </Dialog.Description>
        )}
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
