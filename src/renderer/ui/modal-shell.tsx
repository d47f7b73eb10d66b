import { Dialog } from '@base-ui/react/dialog';
import { createContext, type ReactNode, useContext, useEffect, useState } from 'react';
import { CLICK_GUARD_MS, useClickGuard } from './click-guard.ts';
import { composerField, focusAfter } from './resting-focus.ts';
import { focusedControl } from './returned-focus.ts';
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

/** Whether the user may be writing as the dialog opens, and go on without looking up. */
export const OpensByItself = createContext(false);

/** A menu that closes as the dialog opens returns the focus to its trigger, after a child's `autoFocus`. */
function keepFocus(popup: HTMLElement | null): void {
  const focused = document.activeElement;
  if (focused instanceof HTMLElement && popup?.contains(focused)) queueMicrotask(() => focused.focus());
}

/**
 * For a dialog that opens by itself: gives no button the focus, which the next key would press. An Enter after a pause
 * means the one that wants it.
 */
export function focusWhole(popup: HTMLElement | null): void {
  const button = document.activeElement;
  if (!popup) return;
  popup.focus();
  keepFocus(popup);
  let lastKeyAt = performance.now();
  popup.addEventListener('keydown', ({ key, target }) => {
    const isAnswer = key === 'Enter' && target === popup && performance.now() - lastKeyAt > CLICK_GUARD_MS;
    lastKeyAt = performance.now();
    if (isAnswer && button instanceof HTMLElement && popup.contains(button)) button.click();
  });
}

/** Changes when the user goes somewhere, even to a message in the open task. */
const currentVisit = () => `${(history.state as { idx?: number } | null)?.idx}${location.hash}`;

/** A modal dialog that traps the focus. */
export function ModalShell({ children, onClose, width, label, placement, raised }: ModalShellProps) {
  // Read here, since a child with `autoFocus` has the focus before the dialog looks for its opener.
  const [opener] = useState(focusedControl);
  const [outerDialog] = useState(() => opener?.closest<HTMLElement>('[role="dialog"]'));
  const [openedAt] = useState(currentVisit);
  const hasJustOpened = useClickGuard('dialog');
  const opensByItself = useContext(OpensByItself);
  // The opener can't have the focus while it is busy with what this dialog has confirmed. Keys would then go nowhere.
  useEffect(() => {
    const keepKeys = () => document.activeElement === document.body && outerDialog?.focus({ preventScroll: true });
    return () => void setTimeout(keepKeys);
  }, [outerDialog]);
  function focusOpener(): HTMLElement | boolean {
    if (opener === document.body) return false;
    // A choice in the dialog may have opened a task, or a place in the open one, where the user goes on writing.
    const hasLeft = currentVisit() !== openedAt;
    if (!hasLeft && opener instanceof HTMLElement && opener.isConnected) return focusAfter(opener) ?? opener;
    if (outerDialog?.isConnected) return outerDialog;
    // The default after a menu is its trigger. After anything else that is gone, it would be an earlier dialog's opener.
    if (opener?.closest('[role="menu"]')) return focusAfter(document.body) ?? true;
    return composerField() ?? false;
  }
  return (
    <Dialog.Root
      open
      onOpenChange={(open, { reason }) => !open && !(reason === 'outside-press' && hasJustOpened) && onClose()}
    >
      <Dialog.Portal>
        <Dialog.Viewport className={styles.backdrop} data-placement={placement} data-raised={raised}>
          <Dialog.Popup
            ref={opensByItself ? focusWhole : keepFocus}
            className={styles.card}
            style={{ width }}
            aria-label={label}
            finalFocus={focusOpener}
          >
            {children}
          </Dialog.Popup>
        </Dialog.Viewport>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
