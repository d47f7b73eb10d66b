import { type ReactNode, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import styles from './modal.module.css';

interface ModalShellProps {
  children: ReactNode;
  onClose(): void;
  width: number;
  label?: string;
}

/** A card over the window; pressing outside it closes it. */
export function ModalShell({ children, onClose, width, label }: ModalShellProps) {
  const card = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const before = document.activeElement as HTMLElement | null;
    if (!card.current?.contains(document.activeElement)) card.current?.focus();
    return () => before?.focus?.();
  }, []);

  return createPortal(
    <div
      className={styles.backdrop}
      onMouseDown={(event) => {
        if (event.target === event.currentTarget) onClose();
      }}
    >
      <div ref={card} className={styles.card} style={{ width }} role="dialog" aria-modal aria-label={label} tabIndex={-1}>
        {children}
      </div>
    </div>,
    document.body,
  );
}
