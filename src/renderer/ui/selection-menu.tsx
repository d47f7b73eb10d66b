import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { Overlay } from './overlay.tsx';
import { menuPosition } from './page-zoom.ts';
import styles from './selection-menu.module.css';

export const SELECTION_MENU_WIDTH = 120;

interface SelectionMenuProps {
  /** The window position of the top left corner. */
  left: number;
  top: number;
  label: string;
  onClose(): void;
  children: ReactNode;
}

/**
 * A menu for the selected text. Unlike other menus it never takes the focus, so the page keeps showing the selection.
 * Closes on a press outside it, on Escape and when the window is resized.
 */
export function SelectionMenu({ left, top, label, onClose, children }: SelectionMenuProps) {
  const root = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    addEventListener('pointerdown', ({ target }) => !root.current!.contains(target as Node) && close(), options);
    addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return;
        // Otherwise the dialog under the menu would close too.
        event.stopPropagation();
        close();
      },
      options,
    );
    addEventListener('resize', () => close(), options);
    return () => listening.abort();
  }, []);

  return (
    <Overlay label="菜单">
      <div
        ref={root}
        className={styles.menu}
        style={{ left, top, width: SELECTION_MENU_WIDTH }}
        role="menu"
        aria-label={label}
        onMouseDown={(event) => event.preventDefault()}
        onContextMenu={(event) => event.preventDefault()}
      >
        {children}
      </div>
    </Overlay>
  );
}

const EDIT_MENU_HEIGHT = 168;
const LABELS = { cut: '剪切', copy: '复制', paste: '粘贴', selectAll: '全选' };

export type EditAction = keyof typeof LABELS;

/** Returns where the edit menu opens for a right-click. */
export function editMenuPosition(pointer: { clientX: number; clientY: number }) {
  return menuPosition(pointer, SELECTION_MENU_WIDTH, EDIT_MENU_HEIGHT);
}

interface TextEditContextMenuProps {
  left: number;
  top: number;
  hasSelection: boolean;
  onAction(action: EditAction): void;
  onClose(): void;
}

/** The menu of a text field. */
export function TextEditContextMenu({ left, top, hasSelection, onAction, onClose }: TextEditContextMenuProps) {
  const renderItem = (action: EditAction) => (
    <button
      type="button"
      role="menuitem"
      disabled={!hasSelection && (action === 'cut' || action === 'copy')}
      onClick={() => onAction(action)}
    >
      {LABELS[action]}
    </button>
  );
  return (
    <SelectionMenu left={left} top={top} label="编辑" onClose={onClose}>
      {renderItem('cut')}
      {renderItem('copy')}
      {renderItem('paste')}
      <hr />
      {renderItem('selectAll')}
    </SelectionMenu>
  );
}
