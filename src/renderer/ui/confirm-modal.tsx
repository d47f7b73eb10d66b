import { type ReactNode, useEffect } from 'react';
import { Button } from './button.tsx';
import { ModalShell } from './modal-shell.tsx';
import styles from './modal.module.css';

interface ConfirmModalProps {
  title: string;
  desc: ReactNode;
  confirmText: string;
  cancelText: string;
  danger?: boolean;
  busy?: boolean;
  onConfirm(): void;
  onClose(): void;
}

export function ConfirmModal({ title, desc, confirmText, cancelText, danger, busy, onConfirm, onClose }: ConfirmModalProps) {
  useEffect(() => {
    if (busy) return;
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key === 'Escape') onClose();
    };
    window.addEventListener('keydown', closeOnEscape);
    return () => window.removeEventListener('keydown', closeOnEscape);
  }, [busy, onClose]);

  return (
    <ModalShell width={412} label={title} onClose={busy ? () => {} : onClose}>
      <div className={styles.confirm}>
        <h2 className={styles.title}>{title}</h2>
        <div className={styles.description}>{desc}</div>
        <div className={styles.footer}>
          <Button onClick={onClose} disabled={busy}>
            {cancelText}
          </Button>
          <Button kind={danger ? 'danger' : 'primary'} onClick={onConfirm} disabled={busy} autoFocus>
            {busy ? '处理中…' : confirmText}
          </Button>
        </div>
      </div>
    </ModalShell>
  );
}
