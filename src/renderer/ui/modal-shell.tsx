import { Dialog } from '@base-ui/react/dialog';
import { type ReactNode, useState } from 'react';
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
  // Read here, since a child with `autoFocus` has the focus before the dialog looks for its opener.
  const [opener] = useState(() => document.activeElement);
  function focusOpener(): HTMLElement | boolean {
    // Without an opener, the default is that of an earlier dialog.
    if (opener === document.body) return false;
    return !(opener instanceof HTMLElement && opener.isConnected) || opener;
  }
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Viewport className={styles.backdrop} data-placement={placement} data-raised={raised}>
          <Dialog.Popup className={styles.card} style={{ width }} aria-label={label} finalFocus={focusOpener}>
            {children}
          </Dialog.Popup>
        </Dialog.Viewport>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
