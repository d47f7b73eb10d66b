import type { WordEngine } from '../elements/engine.ts';
import { readStoredParagraphText } from '../elements/paragraph-text.ts';

/** Lets the user type in front of and behind formulas, where the editor loses the caret. Returns a function that stops. */
export function keepCaretAtFormulas(engine: WordEngine, canvas: HTMLElement): () => void {
  const stopped = new AbortController();
  /** The formula whose box is open, and the length of the text behind it. */
  let edited: { paragraphId: string; start: number; rest: number } | undefined;

  /** After the box has closed, the next letter would replace the formula, which doesn't look selected. */
  function followFocus({ target }: FocusEvent): void {
    if (!engine.surface) return;
    const { anchor, head } = engine.surface.state().selection;
    const { paragraphId } = head;
    const start = Math.min(anchor.offset, head.offset);
    const length = readStoredParagraphText(engine, paragraphId)?.length ?? 0;
    if ((target as Element).closest('.docx-equation-popup')) {
      edited ??= { paragraphId, start, rest: length - start - 1 };
      return;
    }
    if (edited?.paragraphId === paragraphId && edited.start === start) {
      const caret = { paragraphId, offset: length - edited.rest };
      engine.surface.setSelection({ anchor: caret, head: caret });
    }
    edited = undefined;
  }

  /** In front of a formula, the browser has no caret or one inside the formula, and ignores what is typed. */
  function followSelection(): void {
    const selection = getSelection();
    if (!engine.surface || !selection?.isCollapsed || !canvas.querySelector('.docx-pages:focus')) return;
    const { anchorNode } = selection;
    const element = anchorNode instanceof Element ? anchorNode : anchorNode?.parentElement;
    if (element && !element.closest('.docx-equation')) return;
    const { anchor, head } = engine.surface.state().selection;
    if (anchor.paragraphId !== head.paragraphId || anchor.offset !== head.offset) return;
    const formula = [...canvas.querySelectorAll<HTMLElement>('.docx-equation')].find(
      ({ dataset }) => dataset.paragraphId === head.paragraphId && Number(dataset.start) === head.offset,
    );
    if (!formula) return;
    const text = formula.previousElementSibling?.lastChild;
    if (text instanceof Text) selection.collapse(text, text.length);
    else selection.collapse(formula.parentNode, [...formula.parentNode!.childNodes].indexOf(formula));
  }

  canvas.addEventListener('focusin', followFocus, { signal: stopped.signal });
  document.addEventListener('selectionchange', followSelection, { signal: stopped.signal });
  // The event above comes too late for a key that follows at once.
  canvas.addEventListener('keydown', followSelection, { capture: true, signal: stopped.signal });
  return () => stopped.abort();
}
