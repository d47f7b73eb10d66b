import { Ellipsis } from 'lucide-react';
import type { Point } from '../ui/menu.tsx';
import styles from './menu-button.module.css';

interface MenuButtonProps {
  label: string;
  /** Receives a point instead of the element, because the button may be hidden while the menu is open. */
  onOpen(at: Point): void;
}

/** Visible while its row is hovered or focused. */
export function MenuButton({ label, onOpen }: MenuButtonProps) {
  return (
    <button
      type="button"
      className={styles.button}
      title={label}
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
