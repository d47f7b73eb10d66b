import { useCallback, useEffect, useState } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { copySelection, copyTextToClipboard } from '../ui/clipboard.ts';
import { menuPosition } from '../ui/page-zoom.ts';
import {
  type EditAction,
  editMenuPosition,
  SELECTION_MENU_WIDTH,
  SelectionMenu,
  TextEditContextMenu,
} from '../ui/selection-menu.tsx';
import { useCopyAndClose } from '../ui/use-copy-and-close.ts';
import { pictureCopy } from './copy-picture.ts';
import { prepareSelection } from './prepare-selection.ts';
import { selectContent } from './select-content.ts';

const MENU_HEIGHT = 44;
/** Editors have their own context menus, but not for the fields around the document. */
const EDITOR_PANE = '[data-editor-pane]';

interface CopyMenuState {
  left: number;
  top: number;
  openedAt: number;
  /** Undefined for a text field, which has the whole edit menu. */
  copy?(): Promise<void>;
}

/** Returns undefined if there is nothing to copy. */
function copyAction(target: Element): CopyMenuState['copy'] {
  const selection = getSelection();
  const picture = selection?.containsNode(target) ? undefined : pictureCopy(target);
  if (picture) return picture;
  if (selection?.toString()) return copySelection;
  const marked = target.closest('[data-copy-text]');
  const text = marked?.getAttribute('data-copy-text') || ownText(target);
  if (!text) return undefined;
  if (!marked?.classList.contains('zarn-chat-markdown')) return () => copyTextToClipboard(text);
  return async () => {
    // The first screen does without the Markdown parser, which has been loaded by the time there is an answer.
    const { copyMarkdown } = await import('../markdown/markdown-html.ts');
    const content = copyMarkdown(text);
    return copyTextToClipboard(content.text, content.html);
  };
}

function ownText(element: Element): string | undefined {
  if (element instanceof HTMLInputElement) return element.type === 'password' ? undefined : element.value;
  if (element instanceof HTMLTextAreaElement) return element.value;
  if (isArea(element)) return undefined;
  return (element instanceof HTMLSelectElement ? element.selectedOptions[0] : element)?.textContent?.trim();
}

/** Whether the element lies around several texts. Where nothing covers it, it is empty. */
function isArea({ childNodes }: Element): boolean {
  const parts = Array.from(childNodes).filter(({ textContent }) => textContent?.trim());
  const [first] = parts;
  if (parts.length === 1) return first instanceof Element && isArea(first);
  return (
    parts.length > 0 && parts.every((part) => part instanceof Element && getComputedStyle(part).display !== 'inline')
  );
}

function runEditAction(action: EditAction): void {
  if (action === 'paste') void zarn.window.paste();
  else document.execCommand(action);
}

function useContextCopyMenu() {
  const [menu, setMenu] = useState<CopyMenuState>();
  const close = useCallback(() => setMenu(undefined), []);

  const open = useCallback((event: MouseEvent) => {
    const { target, timeStamp: openedAt } = event;
    // An element with a menu of its own has prevented the default.
    if (event.defaultPrevented || !(target instanceof Element)) return;
    if (target.closest(EDITOR_PANE) && !target.matches('input, textarea')) return;
    event.preventDefault();
    event.stopPropagation();
    if (target.closest('[role="menu"]')) return;
    if (target.closest(':read-write')) return setMenu({ ...editMenuPosition(event), openedAt });
    const copy = copyAction(target);
    if (copy) setMenu({ ...menuPosition(event, SELECTION_MENU_WIDTH, MENU_HEIGHT), openedAt, copy });
  }, []);

  return { menu, open, close };
}

interface ContextCopyMenuProps extends CopyMenuState {
  copy(): Promise<void>;
  onClose(): void;
}

function ContextCopyMenu({ left, top, copy, onClose }: ContextCopyMenuProps) {
  const { isCopied, confirm } = useCopyAndClose(onClose);

  useEffect(() => {
    addEventListener('scroll', onClose, true);
    return () => removeEventListener('scroll', onClose, true);
  }, [onClose]);

  return (
    <SelectionMenu left={left} top={top} label="复制" onClose={onClose}>
      <button type="button" role="menuitem" onClick={() => void confirm(copy())}>
        {isCopied ? '已复制' : '复制'}
      </button>
    </SelectionMenu>
  );
}

/** Offers "复制" for every right-click in the window that nothing else handles, and the edit menu in text fields. */
export function WindowCopyMenu() {
  const { menu, open, close } = useContextCopyMenu();
  useEffect(() => {
    document.addEventListener('contextmenu', open);
    return () => document.removeEventListener('contextmenu', open);
  }, [open]);
  useEffect(() => {
    document.addEventListener('copy', prepareSelection);
    document.addEventListener('keydown', selectContent);
    return () => {
      document.removeEventListener('copy', prepareSelection);
      document.removeEventListener('keydown', selectContent);
    };
  }, []);

  if (!menu) return null;
  const { copy, openedAt } = menu;
  if (copy) return <ContextCopyMenu key={openedAt} {...menu} copy={copy} onClose={close} />;
  return (
    <TextEditContextMenu
      key={openedAt}
      {...menu}
      hasSelection={document.queryCommandEnabled('copy')}
      onClose={close}
      onAction={(action) => {
        close();
        runEditAction(action);
      }}
    />
  );
}
