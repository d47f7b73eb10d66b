/*
 * Shows one slide deck in a dock tab: each buffer that the tab loads is opened into a deck, whose
 * editor feeds the view, the page count, the element picker and the model provider. The `mount`
 * state ties a deck or an error to the buffer it came from, so whatever acts on the deck is cut
 * off as soon as a newer buffer arrives, while the former slides stay mounted. Saving goes through
 * the same deck and waits for dialogs rendered here.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { zarn } from '../../../bridge/zarn.ts';
import { anchorFromPoint, requestElementComment } from '../../../composer/element-comment/request.ts';
import { type DockPaneProps, registerModelProvider, unregisterModelProvider } from '../../../dock/index.ts';
import { EditorPickButton } from '../../../previews/pick/pick-buttons.tsx';
import { PreviewMessage } from '../../../previews/preview-message.tsx';
import { ViewerBoundary } from '../../../previews/viewers.tsx';
import { EditorFrame, useComposing, useEditorDocument } from '../../document/index.ts';
import type { SlideCommentTarget, SlideEditor } from '../model/slide-editor.ts';
import { SlideEditorView } from '../view/slide-editor-view.tsx';
import { buildPptPickPayload, locatePptElement, readPptText, writePptText } from './agent-access.ts';
import { type OpenDeck, openDeck } from './open-deck.ts';
import type { SaveHost } from './produce-save.ts';
import { useSaveDialog } from './use-save-dialog.tsx';
import { useSlidePick } from './use-slide-pick.ts';
import viewer from '../../../previews/viewer.module.css';

/** Whether the user hasn't gone on elsewhere while the file was read. */
const isStillIn = (pane: Element | null) =>
  document.activeElement === document.body || pane?.contains(document.activeElement) === true;

export function PptEditorPane(props: DockPaneProps) {
  const { tabId, active, ctx } = props;
  const tab = useEditorDocument(props);
  const { path, document, getState, state } = tab;
  const { loadedBuffer } = state;
  const isCommentable = ctx.commentable !== false;
  // After a failed opening, `deck` is still the former one, so it counts as current only if
  // `buffer` is the loaded one and there is no `error`. While buffer B is opened after A, `editor`
  // is undefined but `shown` is still A's editor.
  const [mount, setMount] = useState<{ buffer: ArrayBuffer; deck?: OpenDeck; error?: string }>();
  const error = mount?.buffer === loadedBuffer ? mount?.error : undefined;
  const deck = mount?.buffer === loadedBuffer && !error ? mount?.deck : undefined;
  const editor = deck?.editor;
  /** The former version stays until the next one can be shown, or its slide show would end. */
  const shown = mount?.deck?.editor;
  const container = useRef<HTMLDivElement>(null);
  const pick = useSlidePick({ tab, active, container, getEditor: () => editor });
  const { getDocVersion, stop: stopPicking } = pick;
  const { dialog, alert, confirm } = useSaveDialog();
  const composing = useComposing(tab);

  // An effect event, because the deck gets this callback before its own editor is in state. Called
  // later, it sees the editor and path of the latest render.
  const comment = useEffectEvent(({ anchor, ...hit }: SlideCommentTarget) => {
    const docVersion = getDocVersion();
    const payload = editor && buildPptPickPayload({ tabId, docVersion, source: path, editor, hit, forComment: true });
    // Without an anchor the request goes near the middle of the window: at 1200 by 900 that is x
    // 440, y 300.
    if (payload) requestElementComment(payload, anchor ?? anchorFromPoint(innerWidth / 2 - 160, innerHeight / 3));
  });
  const open = useEffectEvent(async (buffer: ArrayBuffer) => {
    const opened = await openDeck(buffer, document, isCommentable ? (target) => comment(target) : undefined);
    // Done before the deck goes into state, so the new editor has taken over by the time it is
    // rendered.
    if (shown) opened.editor.takePlaceOf(shown, isStillIn(container.current));
    return opened;
  });

  useEffect(() => {
    if (!loadedBuffer) return undefined;
    // Openings may finish out of order. One whose buffer has been replaced, or whose pane is gone,
    // must not set the state.
    let isOvertaken = false;
    // `result` is spread last: a new deck replaces the former one, while an error leaves it in
    // place.
    const settle = (result: { deck: OpenDeck } | { error: string }) =>
      isOvertaken || setMount((former) => ({ deck: former?.deck, buffer: loadedBuffer, ...result }));
    open(loadedBuffer).then(
      (opened) => settle({ deck: opened }),
      (failure: Error) => settle({ error: failure.message || '演示文稿解析失败' }),
    );
    return () => {
      isOvertaken = true;
      stopPicking();
    };
  }, [loadedBuffer, stopPicking]);

  // Registered anew whenever the editor or the error changes, since these functions close over
  // both. Until a deck is open, reads return undefined and writes are refused as stale.
  useEffect(() => {
    const notReady = { ok: false, code: 'STALE_REF', message: '文档版本已变化' } as const;
    registerModelProvider(tabId, {
      getModel: async () => editor?.getSlideEditorSlides(),
      getState() {
        const { status, dirty, conflict } = getState();
        // The tab is ready once its bytes are read, which is before the deck is open. That gap is
        // reported as loading, or as an error if opening failed; other statuses pass unchanged.
        return { status: status !== 'ready' || editor ? status : error ? 'error' : 'loading', dirty, conflict };
      },
      getText: (ref) => editor && readPptText(editor, ref, getDocVersion()),
      setText: (ref, text, expected) =>
        editor ? writePptText(editor, ref, text, expected, getDocVersion()) : notReady,
      locate: (ref) => !!editor && locatePptElement(editor, ref, getDocVersion()),
    });
    return () => unregisterModelProvider(tabId);
  }, [tabId, editor, error, getState, getDocVersion]);

  async function handleSave(): Promise<boolean> {
    if (!deck) {
      await alert('编辑器尚未完成初始化，无法安全保存。请重新打开文件后再试。');
      return false;
    }
    const { workspaceId, conversationId } = ctx;
    // Handed on below only if there is no conflict at the time of the save; spreading `false` adds
    // no key.
    const applyInOffice: SaveHost['applyInOffice'] = (operations) =>
      zarn.pptxCom.apply({ path, workspaceId, conversationId, operations });
    // The office application edits the file on disk, which after a conflict is no longer the one shown here.
    return deck.save({ alert, confirm, ...(!getState().conflict && { applyInOffice }) });
  }

  // Relies on an editor being there, as the button that calls it is rendered only with one.
  function startPicking(): void {
    // The field of a cell in which the user is typing would cover that cell.
    editor!.select(editor!.state.selectedIds);
    pick.start();
  }

  const pickButton = editor && isCommentable && (
    <EditorPickButton picking={pick.picking} onClick={pick.picking ? pick.stop : startPicking} />
  );
  // The former slides are hidden after an error and inert while the next buffer is opened, but not
  // unmounted. `contents` keeps the wrapper out of the layout.
  return (
    <EditorFrame tab={tab} onSave={handleSave} status={editor && <SlideCount editor={editor} />} actions={pickButton}>
      <div ref={container} className={viewer.viewer} {...composing}>
        {shown && (
          <div style={{ display: error ? 'none' : 'contents' }} inert={!editor}>
            <ViewerBoundary content={shown}>
              <SlideEditorView editor={shown} isPicking={pick.picking} />
            </ViewerBoundary>
          </div>
        )}
        {(error || !shown) && <PreviewMessage danger={!!error}>{error ?? '加载中…'}</PreviewMessage>}
      </div>
      {dialog}
    </EditorFrame>
  );
}

function SlideCount({ editor }: { editor: SlideEditor }) {
  // Both selectors return plain values, so edits that change neither the count nor the slide's
  // source cause no new render.
  const count = useStore(editor.store, ({ slideIndex, slides }) => `第 ${slideIndex + 1} / ${slides.length} 页`);
  const sourceId = useStore(editor.store, ({ slideIndex, slides }) => slides[slideIndex]!.sourceId);
  // Looked up again only for another editor or source slide, not for each edit.
  const losesAnimations = useMemo(() => editor.drawings.losesAnimations({ sourceId }), [editor, sourceId]);
  // Or the answers on a slide would be shown to the audience at once, unexpectedly.
  return losesAnimations ? `${count} · 该页的动画在这里放映时不播放` : count;
}
