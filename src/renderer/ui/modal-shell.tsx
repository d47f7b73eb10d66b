import { Dialog } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import styles from './modal.module.css';

interface ModalShellProps {
  children: ReactNode;
  /** Called on Escape or a click outside the dialog. */
  onClose(): void;
  width: number;
  label?: string;
  /** At the top, a dialog whose height changes keeps its first line in place. */
  placement?: 'top';
  /** Covers other dialogs, and blurs the window. */
  raised?: boolean;
}

/** A modal dialog that traps the focus. */
export function ModalShell({ children, onClose, width, label, placement, raised }: ModalShellProps) {
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Viewport className={styles.backdrop} data-placement={placement} data-raised={raised}>
          <Dialog.Popup className={styles.card} style={{ width }} aria-label={label}>
            {children}
          </Dialog.Popup>
        </Dialog.Viewport>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
