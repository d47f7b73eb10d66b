import { MenuItem, MenuSeparator, type Point, PointMenu } from '../../../ui/menu.tsx';
import { clipboardKey, insertTextBox, pasteElements, removeSelection } from '../model/commands.ts';
import type { SlideCommentTarget } from '../model/slide-editor.ts';
import { useEditor } from './context.ts';
import { copyFromMenu } from './stage-input.ts';

export interface StageMenuRequest {
  at: Point;
  /** Absent on the slide's background. */
  target?: SlideCommentTarget;
}

export function StageMenu({ at, target, onClose }: StageMenuRequest & { onClose(): void }) {
  const editor = useEditor();
  const comment = editor.requestSlideEditorContextComment;
  function cut(): void {
    copyFromMenu(editor);
    removeSelection(editor);
  }
  return (
    <PointMenu at={at} onClose={onClose}>
      {target && comment && (
        <>
          <MenuItem onSelect={() => comment(target)}>评论</MenuItem>
          <MenuSeparator />
        </>
      )}
      {target && <MenuItem onSelect={cut}>剪切</MenuItem>}
      {target && <MenuItem onSelect={() => copyFromMenu(editor)}>复制</MenuItem>}
      <MenuItem disabled={!clipboardKey()} onSelect={() => pasteElements(editor)}>
        粘贴
      </MenuItem>
      {target ? (
        <MenuItem danger onSelect={() => removeSelection(editor)}>
          删除
        </MenuItem>
      ) : (
        <MenuItem onSelect={() => insertTextBox(editor)}>插入文本框</MenuItem>
      )}
    </PointMenu>
  );
}
