import { Ellipsis } from 'lucide-react';
import type { Point } from '../ui/menu.tsx';
import styles from './menu-button.module.css';

interface MenuButtonProps {
  label: string;
  /** The place below the button: it may be hidden again while the menu is open. */
  onOpen(at: Point): void;
}

/** Seen while the pointer or the keyboard is on the row it stands in. */
export function MenuButton({ label, onOpen }: MenuButtonProps) {
  return (
    <button
      type="button"
      className={styles.button}
      aria-label={label}
      onClick={(event) => {
        const { left, bottom } = event.currentTarget.getBoundingClientRect();
        onOpen({ x: left, y: bottom });
      }}
    >
      <Ellipsis />
    </button>
  );
}
