import type { ReactNode } from 'react';
import { Button } from './button.tsx';
import { MessageModal } from './message-modal.tsx';

interface ConfirmModalProps {
  title: string;
  desc: ReactNode;
  confirmText: string;
  cancelText: string;
  danger?: boolean;
  busy?: boolean;
  /** The confirm button's label while busy. */
  busyText?: string;
  error?: string;
  onConfirm(): void;
  onClose(): void;
}

export function ConfirmModal({
  title,
  desc,
  confirmText,
  cancelText,
  danger,
  busy,
  busyText = '处理中…',
  error,
  onConfirm,
  onClose,
}: ConfirmModalProps) {
  return (
    <MessageModal
      title={title}
      error={error}
      busy={busy}
      onClose={onClose}
      buttons={
        <>
          {/* Destructive dialogs focus Cancel, so that an Enter still held from a menu can't confirm them. */}
          <Button onClick={onClose} disabled={busy} autoFocus={danger}>
            {cancelText}
          </Button>
          <Button kind={danger ? 'danger' : 'primary'} onClick={onConfirm} disabled={busy} autoFocus={!danger}>
            {busy ? busyText : confirmText}
          </Button>
        </>
      }
    >
      {desc}
    </MessageModal>
  );
}
