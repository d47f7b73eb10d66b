import { Menu as Base } from '@base-ui/react/menu';
import { Check, ChevronRight } from 'lucide-react';
import { type ReactElement, type ReactNode, useRef, useState } from 'react';
import { focusAfterMenu } from './resting-focus.ts';
import styles from './menu.module.css';

/** A menu is rendered outside the page's landmarks, so it needs one of its own. */
const LANDMARK = { role: 'region', 'aria-label': '菜单' };

interface MenuProps {
  /** The button that opens the menu. */
  trigger: ReactElement;
  side?: 'top' | 'bottom';
  align?: 'start' | 'end';
  /** Keeps the menu closed. The button can still have the focus, which returns to it when a choice disables the menu. */
  disabled?: boolean;
  onOpenChange?(open: boolean): void;
  children: ReactNode;
}

export function Menu({ trigger, side = 'bottom', align = 'start', disabled, onOpenChange, children }: MenuProps) {
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  if (disabled && isOpen) setOpen(false);
  function changeOpen(open: boolean) {
    if (open && disabled) return;
    setOpen(open);
    onOpenChange?.(open);
  }
  return (
    <Base.Root modal={false} open={isOpen} onOpenChange={changeOpen}>
      <Base.Trigger ref={button} render={trigger} aria-disabled={disabled} />
      <Base.Portal {...LANDMARK}>
        <Base.Positioner className={styles.positioner} side={side} align={align} sideOffset={6}>
          {/* The choice may have led to another page, where the button is gone. */}
          <Base.Popup className={styles.popup} finalFocus={() => focusAfterMenu(button.current ?? undefined)}>
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

/** Viewport coordinates. */
export interface Point {
  x: number;
  y: number;
}

interface PointMenuProps {
  at: Point;
  onClose(): void;
  children: ReactNode;
}

/** A menu that opens at a given point, so that many rows can share it. */
export function PointMenu({ at, onClose, children }: PointMenuProps) {
  const anchor = { getBoundingClientRect: () => new DOMRect(at.x, at.y) };
  return (
    <Base.Root open onOpenChange={(open) => !open && onClose()}>
      <Base.Portal {...LANDMARK}>
        <Base.Positioner className={styles.positioner} anchor={anchor} align="start" sideOffset={4}>
          <Base.Popup className={styles.popup} finalFocus={() => focusAfterMenu()}>
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

interface MenuItemProps {
  icon?: ReactNode;
  hint?: ReactNode;
  checked?: boolean;
  danger?: boolean;
  disabled?: boolean;
  title?: string;
  /** Leaves the menu open after a click. */
  keepsOpen?: boolean;
  onSelect(): void;
  children: ReactNode;
}

export function MenuItem({
  icon,
  hint,
  checked,
  danger,
  disabled,
  title,
  keepsOpen,
  onSelect,
  children,
}: MenuItemProps) {
  return (
    <Base.Item
      className={`${styles.item} ${danger ? styles.danger : ''}`}
      disabled={disabled}
      title={title}
      aria-current={checked}
      closeOnClick={!keepsOpen}
      onClick={onSelect}
    >
      {icon}
      <span className={styles.label}>
        {children}
        {hint && <span className={styles.hint}>{hint}</span>}
      </span>
      {checked && <Check />}
    </Base.Item>
  );
}

/** An item that opens a further menu beside it. */
export function SubMenu({ icon, label, children }: { icon: ReactNode; label: string; children: ReactNode }) {
  return (
    <Base.SubmenuRoot>
      <Base.SubmenuTrigger className={styles.item}>
        {icon}
        <span className={styles.label}>{label}</span>
        <ChevronRight />
      </Base.SubmenuTrigger>
      <Base.Portal role="region" aria-label={label}>
        <Base.Positioner className={styles.positioner} align="end" sideOffset={6}>
          <Base.Popup className={styles.popup}>{children}</Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.SubmenuRoot>
  );
}

export function MenuSeparator() {
  return <Base.Separator className={styles.separator} />;
}
