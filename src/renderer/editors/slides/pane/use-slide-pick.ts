/*
 * Connects the shared element picker to the slide view: it finds the node under the pointer, gives
 * the rectangle to highlight, and turns a click into a payload and a comment request. `resolveAt`
 * must run before `onPickBeforeCommit`, which receives only the payload and takes the position
 * from the ref that `resolveAt` has set.
 */
import { type RefObject, useRef } from 'react';
import {
  type CommentAnchor,
  anchorFromPoint,
  anchorFromRect,
  requestElementComment,
} from '../../../composer/element-comment/request.ts';
import { rectWithin } from '../../../previews/pick/dom-element-pick.ts';
import type { EditorTab } from '../../document/index.ts';
import { useEditorElementPick } from '../../references/index.ts';
import type { SlideEditor } from '../model/slide-editor.ts';
import { cellNodeOf, readPptHit, throughEmpty, wrapperOf } from '../view/hit.ts';
import { buildPptPickPayload } from './agent-access.ts';

interface SlidePickOptions {
  tab: EditorTab;
  active: boolean;
  container: RefObject<HTMLElement | null>;
  getEditor(): SlideEditor | undefined;
}

/** Lets the user click an element or a cell, and asks for their comment on it. */
export function useSlidePick({ tab, active, container, getEditor }: SlidePickOptions) {
  const lastAnchor = useRef<CommentAnchor>(anchorFromPoint(0, 0));
  // The composed path runs from the innermost node outwards, so the first match is the deepest
  // one. It ends in the document and window, which are not elements, hence the check.
  function nodeOf(event: MouseEvent): Element | undefined {
    const isHit = (node: EventTarget) =>
      node instanceof Element && !!container.current?.contains(node) && !!readPptHit(node);
    const node = event.composedPath().find(isHit);
    return node && throughEmpty(event, node as Element);
  }

  return useEditorElementPick({
    surfaceKind: 'pptx',
    tabId: tab.tabId,
    path: tab.path,
    versionToken: tab.state.loadCount,
    active,
    getContainer: () => container.current,
    buildOptions: ({ tabId, docVersion, source }) => ({
      hoverRect(event) {
        const node = nodeOf(event);
        // A cell is highlighted by itself if there is one, otherwise the whole element.
        return node && rectWithin(cellNodeOf(node) ?? wrapperOf(node)!, container.current!);
      },
      resolveAt(event) {
        const [node, editor] = [nodeOf(event), getEditor()];
        if (!node || !editor) return undefined;
        const rect = wrapperOf(node)!.getBoundingClientRect();
        // An element without area, such as a level line of height 0, gives no useful rectangle, so
        // the pointer's position is used.
        const hasArea = rect.width > 0 && rect.height > 0;
        lastAnchor.current = hasArea ? anchorFromRect(rect) : anchorFromPoint(event.clientX, event.clientY);
        return buildPptPickPayload({ tabId, docVersion, source, editor, hit: readPptHit(node)! });
      },
      onPickBeforeCommit(payload) {
        requestElementComment(payload, lastAnchor.current);
        return true;
      },
    }),
  });
}
