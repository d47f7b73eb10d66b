/*
 * Renders the outline toggle and a single drop-down menu with the document's commands. Whether the
 * outline is open is decided by the caller, which hears of clicks through `onToggleOutline` and
 * passes the new state back in. The commands are named by slot and drawn through `Item`, while
 * saving goes to the caller's `onSave`.
 */
import type { ChromeSlotId } from '@docx-editor.dev/core/editor';
import { DocxEditor } from '@docx-editor.dev/react';
import { List as MenuIcon, ListTree as OutlineIcon } from 'lucide-react';
import { IconButton } from '../../../ui/icon-button.tsx';

const { Menu } = DocxEditor;

interface MenuButtonProps {
  isOutlineOpen: boolean;
  onToggleOutline(): void;
  onSave(): void;
}

/** The outline toggle and the one menu that replaces the editor's menu bar. */
export function MenuButton({ isOutlineOpen, onToggleOutline, onSave }: MenuButtonProps) {
  // `holdElementIds` finds this wrapper by its test id and gives it a fixed id, so the two have to
  // change together.
  return (
    <div className="word-editor-menu-slot" data-testid="word-editor-menu-root">
      <IconButton icon={OutlineIcon} label="大纲" aria-pressed={isOutlineOpen} onClick={onToggleOutline} />
      {/* The editor's own "open" would load another file over the tab's. */}
      <Menu preset={false} overflow={false} onSave={onSave} onOpen={() => undefined}>
        <Menu.Menu id="word-editor" label="菜单" icon={<MenuIcon />} preset={false}>
          <Item slot="file.save" labelKey="toolbar.save" shortcutKey="toolbar.saveShortcut" />
          <Item slot="file.pageSetup" />
          <Item slot="paragraph.dialog" />
          <Item slot="review.paragraphMarks" />
          <Menu.Separator />
          <Menu.Group label="插入">
            <Item slot="image.insert" />
            <Item slot="table.insert" picker="tableGrid" />
            <Item slot="insert.textBox" />
            <Item slot="insert.footnote" />
            <Item slot="insert.endnote" />
            <Item slot="insert.toc" />
            <Item slot="insert.bookmark" />
            <Item slot="insert.watermark" />
          </Menu.Group>
          <Menu.Separator />
          <Menu.Group label="分隔符">
            <Item slot="insert.pageBreak" />
            <Item slot="insert.sectionBreakNextPage" />
            <Item slot="insert.sectionBreakContinuous" />
          </Menu.Group>
        </Menu.Menu>
      </Menu>
    </div>
  );
}

/**
 * The wrapper carries a test id made from the slot, such as `word-editor-menu-slot-file.save`. Its
 * role of `none` tells assistive technology to ignore the extra element between the menu and its
 * item.
 */
function Item(entry: { slot: ChromeSlotId; labelKey?: string; shortcutKey?: string; picker?: 'tableGrid' }) {
  return (
    <div role="none" data-testid={`word-editor-menu-slot-${entry.slot}`}>
      <Menu.Entry entry={{ kind: 'item', ...entry }} />
    </div>
  );
}
