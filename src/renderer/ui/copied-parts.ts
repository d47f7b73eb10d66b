import { type RefObject, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/** Content that the page lacks, because it is folded or far from the view. */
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

/** Returns whether to render something that the user can unfold: also while it is copied. `mark` stands in its place. */
export function useUnfolded(isOpen: boolean, mark: RefObject<Element | null>): boolean {
  const [isCopied, setCopied] = useState(false);
  useLayoutEffect(() => {
    if (isOpen) return;
    return drawWhenCopied({ mark, draw: () => setCopied(true), undo: () => setCopied(false) });
  }, [isOpen, mark]);
  return isOpen || isCopied;
}

/** Draws all that is missing in the selection. Returns a function that folds it again. */
export function drawSelectedParts(range: Range): () => void {
  const drawn = new Set<MissingPart>();
  for (;;) {
    // What has been drawn may have folded parts itself.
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
