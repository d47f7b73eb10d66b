import { useCallback, useEffect, useState } from 'react';
import { Overlay } from '../ui/overlay.tsx';
import { menuPosition } from '../ui/page-zoom.ts';
import { useCopyAndClose } from '../ui/use-copy-and-close.ts';
import { selectedText, showTexOfSelection } from './selected-formulas.ts';
import styles from './context-copy-menu.module.css';

const MENU_WIDTH = 120;
const MENU_HEIGHT = 44;
/** Editors have their own context menus. */
const EDITOR_PANE = '[data-editor-pane]';

interface CopyMenuState {
  left: number;
  top: number;
  text: string;
  openedAt: number;
}

function textToCopy(target: Element): string | undefined {
  if (target instanceof HTMLInputElement && target.type === 'password') return undefined;
  const text = selectedText() || target.closest('[data-copy-text]')?.getAttribute('data-copy-text');
  if (text) return text;
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) return target.value;
  return (target instanceof HTMLSelectElement ? target.selectedOptions[0] : target)?.textContent?.trim();
}

function useContextCopyMenu() {
  const [menu, setMenu] = useState<CopyMenuState>();
  const close = useCallback(() => setMenu(undefined), []);

  const open = useCallback((event: MouseEvent) => {
    const { target } = event;
    // An element with a menu of its own has prevented the default.
    if (event.defaultPrevented || !(target instanceof Element) || target.closest(EDITOR_PANE)) return;
    event.preventDefault();
    event.stopPropagation();
    const text = textToCopy(target);
    if (!text || target.closest('[role="menu"]')) return;
    setMenu({ ...menuPosition(event, MENU_WIDTH, MENU_HEIGHT), text, openedAt: event.timeStamp });
  }, []);

  useEffect(() => {
    if (!menu) return undefined;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const isInside = (target: unknown) => target instanceof Element && target.closest('[data-context-copy-menu]');
    addEventListener('pointerdown', ({ target }) => !isInside(target) && close(), options);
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
    addEventListener('resize', close, options);
    addEventListener('scroll', close, options);
    return () => listening.abort();
  }, [menu, close]);

  return { menu, open, close };
}

function ContextCopyMenu({ menu: { left, top, text }, onClose }: { menu: CopyMenuState; onClose(): void }) {
  const { isCopied, copy } = useCopyAndClose(onClose);
  return (
    <Overlay label="菜单">
      <div
        className={styles.menu}
        style={{ left, top, minWidth: MENU_WIDTH }}
        role="menu"
        aria-label="复制"
        data-context-copy-menu
        // Keeps the selection and the focus where they are.
        onMouseDown={(event) => event.preventDefault()}
      >
        <button type="button" role="menuitem" onClick={() => void copy(text)}>
          {isCopied ? '已复制' : '复制'}
        </button>
      </div>
    </Overlay>
  );
}

function copyFormulasAsTex(): void {
  // The browser copies after this handler.
  setTimeout(showTexOfSelection());
}

/** Offers "复制" for every right-click in the window that nothing else handles. */
export function WindowCopyMenu() {
  const { menu, open, close } = useContextCopyMenu();
  useEffect(() => {
    document.addEventListener('contextmenu', open);
    return () => document.removeEventListener('contextmenu', open);
  }, [open]);
  useEffect(() => {
    document.addEventListener('copy', copyFormulasAsTex);
    return () => document.removeEventListener('copy', copyFormulasAsTex);
  }, []);
  return menu && <ContextCopyMenu key={menu.openedAt} menu={menu} onClose={close} />;
}
