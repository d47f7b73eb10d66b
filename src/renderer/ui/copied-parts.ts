import { type RefObject, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/** Content that the page lacks only because drawing it would take long. What the user can fold isn't copied. */
interface MissingPart {
  /** Stands in its place. Without one, the part counts as selected. */
  mark?: RefObject<Element | null>;
  draw(): void;
  /** Leaves the content out again once it has been copied. */
  undo?(): void;
}

const missingParts = new Set<MissingPart>();

/** Has the part drawn before a selection that contains it is copied. Returns a function that ends this. */
export function drawWhenCopied(part: MissingPart): () => void {
  missingParts.add(part);
  return () => void missingParts.delete(part);
}

/** Returns whether to draw something that takes long: also while it is copied. `mark` stands in its place. */
export function useDrawn(isWanted: boolean, mark: RefObject<Element | null>): boolean {
  const [isCopied, setCopied] = useState(false);
  useLayoutEffect(() => {
    if (isWanted) return;
    return drawWhenCopied({ mark, draw: () => setCopied(true), undo: () => setCopied(false) });
  }, [isWanted, mark]);
  return isWanted || isCopied;
}

/** Draws all that is missing in the selection. Returns a function that removes it again. */
export function drawSelectedParts(range: Range): () => void {
  const drawn = new Set<MissingPart>();
  for (;;) {
    // What has been drawn may itself lack parts.
    const parts = [...missingParts].filter(
      (part) => !drawn.has(part) && (!part.mark || (part.mark.current && range.intersectsNode(part.mark.current))),
    );
    if (parts.length === 0) break;
    for (const { mark } of parts) {
      // The mark's own text is about to be replaced, and the end of the selection would move to its start.
      if (mark?.current?.contains(range.endContainer)) range.setEndAfter(mark.current);
    }
    flushSync(() => {
      for (const part of parts) {
        drawn.add(part);
        part.draw();
      }
    });
  }
  return () =>
    flushSync(() => {
      for (const part of drawn) part.undo?.();
    });
}
