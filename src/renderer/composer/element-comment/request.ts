import { create } from 'zustand';
import type { DockElementContextPayload } from '#shared/chat/elements';

/** The part of the window that the popup opens next to, as in a client rectangle. */
export interface CommentAnchor {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface CommentRequest {
  payload: DockElementContextPayload;
  anchor: CommentAnchor;
}

export const useCommentRequest = create<{ request?: CommentRequest }>(() => ({}));

/** Asks the user for a comment on the element, and then attaches both to the message that they are writing. */
export function requestElementComment(payload: DockElementContextPayload, anchor: CommentAnchor): void {
  useCommentRequest.setState({ request: { payload, anchor } });
}

export function anchorFromRect(rect: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>): CommentAnchor {
  return { x: rect.left, y: rect.top, width: rect.width, height: rect.height };
}

export function anchorFromPoint(x: number, y: number): CommentAnchor {
  return { x, y, width: 0, height: 0 };
}
