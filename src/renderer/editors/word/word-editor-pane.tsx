/*
 * Shows a Word document in a dock tab and connects the editor with loading, saving and comments.
 * The loaded buffer is prepared once, then passed to `WordCanvas` under a key made of the load
 * count and the number of remounts. A new load or a stalled layout changes that key, which
 * replaces the editor, while `place` survives here and carries the scroll position and caret
 * across.
 */
import { MessageSquareText as CommentIcon } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { DockPaneProps } from '../../dock/index.ts';
import { OmittedNotice } from '../../previews/omitted-notice.tsx';
import { EDITOR_ELEMENT_PICK_ENABLED } from '../../previews/pick/pick-buttons.tsx';
import { Button } from '../../ui/button.tsx';
import { EditorFrame, useComposing, useEditorDocument } from '../document/index.ts';
import type { WordEngine } from './elements/engine.ts';
import { findUndrawn, finishDocument, prepareDocument } from './file/repairs.ts';
import { useWordElements } from './use-word-elements.ts';
import { watchDisplay, watchForStall } from './view/display-repairs.ts';
import { StatusFigures } from './view/status-figures.tsx';
import { WordCanvas, type WordPlace } from './view/word-canvas.tsx';

/**
 * `remounts` is never reset, so this limits the whole life of the pane and not a single load.
 */
const MAX_REMOUNTS = 12;

export function WordEditorPane(props: DockPaneProps) {
  const tab = useEditorDocument(props);
  const { loadedBuffer, loadCount } = tab.state;
  const prepared = useMemo(() => loadedBuffer && prepareDocument(new Uint8Array(loadedBuffer)), [loadedBuffer]);
  const undrawn = useMemo(() => prepared && findUndrawn(prepared), [prepared]);
  // State and not a ref, because the editor can be rendered only after the element exists, which
  // takes a second render.
  const [canvas, setCanvas] = useState<HTMLDivElement | null>(null);
  const place = useRef<WordPlace>({ scrollTop: 0 });
  const [remounts, setRemounts] = useState(0);
  const mountKey = `${loadCount}:${remounts}`;
  const [mounted, setMounted] = useState<{ key: string; engine: WordEngine }>();
  // The engine counts only under the key it was mounted with. After a change from `1:0` to `1:1`
  // it is undefined until the new editor reports ready, so nothing here uses the old one.
  const engine = mounted?.key === mountKey ? mounted.engine : undefined;
  const pick = useWordElements(tab, engine, canvas);
  const composing = useComposing(tab);

  // `mountKey` restarts the watcher for a new editor, and with it the 25 polls of the first ten
  // seconds.
  useEffect(() => (canvas ? watchDisplay(canvas) : undefined), [canvas, mountKey]);
  useEffect(() => {
    if (!canvas || remounts >= MAX_REMOUNTS) return;
    // Fires at the fourth tick of 1.5 seconds at the earliest. The new count then runs this effect
    // again, which watches the next editor.
    return watchForStall(canvas, () => {
      console.warn(`[word-editor] 布局停摆（6s 无编辑面且 pages 钳在视口高），自动重挂引擎（第${remounts + 1}次）`);
      setRemounts(remounts + 1);
    });
  }, [canvas, remounts, loadCount]);

  async function save(): Promise<boolean> {
    // Hands over input that the editor still holds back, so that the last keystrokes are part of
    // the saved file.
    engine?.surface?.flushPendingInput();
    return tab.save(async () => engine && finishDocument(new Uint8Array(await engine.save())));
  }

  // Commenting is on unless the context says `false`; a missing value counts as allowed.
  const canComment = EDITOR_ELEMENT_PICK_ENABLED && props.ctx.commentable !== false;
  return (
    <EditorFrame
      tab={tab}
      onSave={save}
      status={engine && canvas && <StatusFigures engine={engine} canvas={canvas} hasId={props.active} />}
      actions={
        canComment && (
          <Button small title="划选文字后输入修改意见" onMouseDown={(event) => event.preventDefault()} onClick={pick}>
            <CommentIcon />
            评论
          </Button>
        )
      }
    >
      <OmittedNotice names={undrawn} isEditor isPartly />
      <div ref={setCanvas} className="word-editor-canvas-wrap" {...composing}>
        {prepared && canvas && (
          <WordCanvas
            key={mountKey}
            bytes={prepared}
            canvas={canvas}
            placeRef={place}
            active={props.active}
            onReady={(ready) => setMounted({ key: mountKey, engine: ready })}
            onEdit={tab.markDirty}
            onSave={save}
          />
        )}
      </div>
    </EditorFrame>
  );
}
