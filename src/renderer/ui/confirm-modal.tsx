import type { ReactNode } from 'react';
import { Button } from './button.tsx';
import { MessageModal } from './message-modal.tsx';
import { useAction } from './use-action.ts';

interface ConfirmModalProps {
  title: string;
  /** A function is told whether the dialog is busy. */
  desc: ReactNode | ((busy: boolean) => ReactNode);
  confirmText: string;
  cancelText?: string;
  danger?: boolean;
  /** The confirm button's label while busy. */
  busyText?: string;
  /** What the dialog says if `onConfirm` rejects without a message. */
  failure?: string;
  /** While it runs, the dialog is busy and can't be closed. */
  onConfirm(): void | Promise<void>;
  onClose(): void;
}

export function ConfirmModal({
  title,
  desc,
  confirmText,
  cancelText = '取消',
  danger,
  busyText = '处理中…',
  failure = '操作失败，请重试',
  onConfirm,
  onClose,
}: ConfirmModalProps) {
  const { busy, error, run } = useAction();
  const confirm = () => void run(async () => onConfirm(), failure);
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
          <Button kind={danger ? 'danger' : 'primary'} onClick={confirm} disabled={busy} autoFocus={!danger}>
            {busy ? busyText : confirmText}
          </Button>
        </>
      }
    >
      {typeof desc === 'function' ? desc(busy) : desc}
    </MessageModal>
  );
}
