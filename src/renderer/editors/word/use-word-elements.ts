/*
 * Connects an open Word tab to the agent and to the chat. While the tab has an id, a provider is
 * registered through which the agent reads, rewrites and locates text by reference; the returned
 * action goes the other way and turns the user's selection into an element to comment on. Both
 * sides share the map of hints, which is handed to the picking and looked up by reference on later
 * reads and writes. A write leaves the focus where the user had it, and marks the tab as changed
 * only if it succeeded.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import {
  anchorFromPoint,
  anchorFromRect,
  type CommentAnchor,
  requestElementComment,
} from '../../composer/element-comment/request.ts';
import { getElementPayload, registerModelProvider, unregisterModelProvider } from '../../dock/index.ts';
import { showToast } from '../../store/index.ts';
import type { EditorTab } from '../document/index.ts';
import { hideDeleted } from './elements/deleted-text.ts';
import { attempt, type ParagraphHint, type WordEngine } from './elements/engine.ts';
import { readStoredParagraphText, readTextboxParagraphText } from './elements/paragraph-text.ts';
import { pickSelection } from './elements/pick.ts';
import { locateWordElement, readWordText, refuse, writeWordText } from './elements/write-back.ts';

/** Lets the agent rewrite and locate text. Returns the action that hands the selection to the chat. */
export function useWordElements(tab: EditorTab, engine: WordEngine | undefined, canvas: Element | null): () => void {
  const { tabId, path, getState, markDirty } = tab;
  // The load count serves as the document version, so references from before a reload no longer
  // match.
  const docVersion = tab.state.loadCount;
  // The initializer runs once, so the same map lives on through later renders.
  const [hints] = useState(() => new Map<string, ParagraphHint>());
  const readParagraphText = (nodeId: string) => {
    const stored = engine && readStoredParagraphText(engine, nodeId);
    // Without stored text, or without an engine, the paragraph is looked up on the canvas as part
    // of a text box.
    return stored === undefined ? readTextboxParagraphText(canvas, nodeId) : hideDeleted(engine!, nodeId, stored);
  };

  /** Returns the text of a picked paragraph that is not in the body. */
  function otherParagraph(ref: string): string | undefined {
    const hint = hints.get(ref);
    return hint && readParagraphText(hint.nodeId);
  }

  // Effect events see the engine and version of the latest render, so the provider needn't be
  // registered again when these change.
  const getEngine = useEffectEvent(() => engine);
  const locate = useEffectEvent((ref: string) => engine !== undefined && locateWordElement(engine, ref, docVersion));
  const setText = useEffectEvent((ref: string, text: string, given?: string) => {
    if (!engine) return refuse('UNSUPPORTED', '文档引擎未就绪');
    // Keys that are still queued would shift the text after it was compared.
    engine.surface?.flushPendingInput();
    const known = getElementPayload(tabId, ref)?.text;
    // A blank expectation from the agent counts as none, and the text last recorded for the
    // element takes its place.
    const expected = given?.trim() ? given : known;
    const hint = { ...hints.get(ref), paragraphText: otherParagraph(ref), known };
    const result = keepingFocus(canvas, () => writeWordText(engine, ref, text, expected, docVersion, hint));
    if (result.ok) markDirty();
    return result;
  });

  const getText = useEffectEvent(
    (ref: string, known?: string) => engine && readWordText(engine, ref, known, docVersion, otherParagraph(ref)),
  );

  useEffect(() => {
    if (!tabId) return;
    registerModelProvider(tabId, {
      getModel: async () => getEngine(),
      getState() {
        const { status, dirty, conflict } = getState();
        return { status, dirty, conflict };
      },
      getText: (ref, known) => getText(ref, known),
      setText: (ref, text, expected) => setText(ref, text, expected),
      locate: (ref) => locate(ref),
    });
    return () => unregisterModelProvider(tabId);
  }, [tabId, getState]);

  return () => {
    const picked = pickSelection(engine, { tabId, source: path, docVersion, hints, readParagraphText });
    if (picked.ok) requestElementComment(picked.element, selectionCommentAnchor());
    else showToast(picked.error);
  };
}

/** Selecting in the editor takes the focus, and the user's next keys would then go into the document. */
function keepingFocus<T>(canvas: Element | null, write: () => T): T {
  const focused = document.activeElement;
  // If the focus is in the document already, or on nothing that could take it back, there is
  // nothing to restore.
  if (!(focused instanceof HTMLElement) || canvas?.contains(focused)) return write();
  // Read before the write, because setting the caret in the editor can replace the page's
  // selection.
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!;
  try {
    return write();
  } finally {
    if (document.activeElement !== focused) {
      (document.activeElement as HTMLElement | null)?.blur();
      focused.focus({ preventScroll: true });
      // Focus alone doesn't bring back the caret's place in an editable element, so the saved ends
      // are set again.
      if (focused.isContentEditable && anchorNode && focusNode) {
        getSelection()!.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
      }
    }
  }
}

function selectionCommentAnchor(): CommentAnchor {
  // `getRangeAt` throws if nothing is selected, hence the `attempt`.
  const box = attempt(() => getSelection()?.getRangeAt(0).getBoundingClientRect());
  if (box && (box.width > 0 || box.height > 0)) return anchorFromRect(box);
  // An empty box gives no place to attach to. In a window 1200 wide and 900 high the point is 440,
  // 300; in one only 300 wide, the left edge would be -10 and is held at 8.
  return anchorFromPoint(Math.max(8, innerWidth / 2 - 160), Math.max(8, innerHeight / 3));
}
