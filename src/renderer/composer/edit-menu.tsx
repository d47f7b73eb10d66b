import { selectAll } from '@codemirror/commands';
import { Fragment } from 'react';
import { copyTextToClipboard } from '../ui/clipboard.ts';
import { Overlay } from '../ui/overlay.tsx';
import { menuPosition } from '../ui/page-zoom.ts';
import { useClickOutside } from '../ui/use-click-outside.ts';
import { selectedText } from './editor/chips.ts';
import type { ComposerEditor } from './editor/composer-editor.ts';
import styles from './edit-menu.module.css';

const WIDTH = 120;
const HEIGHT = 168;
const LABELS = { cut: '剪切', copy: '复制', paste: '粘贴', selectAll: '全选' };

type EditAction = keyof typeof LABELS;

export interface EditMenuState {
  left: number;
  top: number;
  hasSelection: boolean;
}

export function openEditMenu({ view }: ComposerEditor, pointer: { clientX: number; clientY: number }): EditMenuState {
  return { ...menuPosition(pointer, WIDTH, HEIGHT), hasSelection: !view.state.selection.main.empty };
}

export async function runEditAction(
  { view }: ComposerEditor,
  action: EditAction,
  paste: () => Promise<void>,
): Promise<void> {
  view.focus();
  if (action === 'paste') return paste();
  if (action === 'selectAll') return void selectAll(view);
  await copyTextToClipboard(selectedText(view.state));
  if (action === 'cut') view.dispatch(view.state.replaceSelection(''), { userEvent: 'delete.cut' });
}

interface TextEditContextMenuProps extends EditMenuState {
  onAction(action: EditAction): void;
  onClose(): void;
}

/** Unlike other menus it never takes the focus, so the editor keeps showing its selection. */
export function TextEditContextMenu({ left, top, hasSelection, onAction, onClose }: TextEditContextMenuProps) {
  const root = useClickOutside<HTMLDivElement>(true, onClose);
  return (
    <Overlay label="菜单">
      <div
        ref={root}
        className={styles.menu}
        style={{ left, top, width: WIDTH }}
        role="menu"
        aria-label="编辑"
        onMouseDown={(event) => event.preventDefault()}
        onContextMenu={(event) => event.preventDefault()}
      >
        {(Object.keys(LABELS) as EditAction[]).map((action) => (
          <Fragment key={action}>
            {action === 'selectAll' && <hr />}
            <button
              type="button"
              role="menuitem"
              disabled={!hasSelection && (action === 'cut' || action === 'copy')}
              onClick={() => onAction(action)}
            >
              {LABELS[action]}
            </button>
          </Fragment>
        ))}
      </div>
    </Overlay>
  );
}
