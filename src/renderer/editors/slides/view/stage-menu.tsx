import { zarn } from '../../../bridge/zarn.ts';
import { MenuItem, MenuSeparator, type Point, PointMenu } from '../../../ui/menu.tsx';
import { insertTextBox, removeSelection } from '../model/commands.ts';
import type { SlideCommentTarget } from '../model/slide-editor.ts';
import { useEditor } from './context.ts';
import { copyFromMenu } from './stage-input.ts';

export interface StageMenuRequest {
  at: Point;
  /** Absent on the slide's background. */
  target?: SlideCommentTarget;
  /** Whether the user is typing there, so that "cut" would not mean the element. */
  isInText: boolean;
}

export function StageMenu({ at, target, isInText, onClose }: StageMenuRequest & { onClose(): void }) {
  const comment = useEditor().requestSlideEditorContextComment;
  return (
    <PointMenu at={at} onClose={onClose}>
      {target && comment && (
        <>
          <MenuItem onSelect={() => comment(target)}>评论</MenuItem>
          {!isInText && <MenuSeparator />}
        </>
      )}
      {!isInText && <EditItems hasTarget={!!target} />}
    </PointMenu>
  );
}

function EditItems({ hasTarget }: { hasTarget: boolean }) {
  const editor = useEditor();
  function cut(): void {
    copyFromMenu(editor);
    removeSelection(editor);
  }
  return (
    <>
      {hasTarget && <MenuItem onSelect={cut}>剪切</MenuItem>}
      {hasTarget && <MenuItem onSelect={() => copyFromMenu(editor)}>复制</MenuItem>}
      {/* What another program has copied since counts too, which only a real paste can read. */}
      <MenuItem onSelect={() => void zarn.window.paste()}>粘贴</MenuItem>
      {hasTarget ? (
        <MenuItem danger onSelect={() => removeSelection(editor)}>
          删除
        </MenuItem>
      ) : (
        <MenuItem onSelect={() => insertTextBox(editor)}>插入文本框</MenuItem>
      )}
    </>
  );
}
