import type { WordEngine } from '../elements/engine.ts';
import { readStoredParagraphText } from '../elements/paragraph-text.ts';

/**
 * At the start of a numbered paragraph the editor keeps the first letter typed into an input method ("n你好"), and right
 * below a header it keeps nothing else. Elsewhere it replaces the paragraph's formulas with their letters. This prevents
 * all of that. Returns a function that stops.
 */
export function repairCompositions(engine: WordEngine, canvas: HTMLElement): () => void {
  const stopped = new AbortController();
  const listening = { capture: true, signal: stopped.signal };
  let started: { paragraphId: string; offset: number; rest: string } | undefined;

  function start({ target }: CompositionEvent): void {
    started = undefined;
    if (!engine.surface || !(target as Element).closest('.docx-pages')) return;
    engine.surface.flushPendingInput();
    const { anchor, head } = engine.surface.state().selection;
    const { paragraphId } = anchor;
    if (paragraphId !== head.paragraphId) return;
    const text = readStoredParagraphText(engine, paragraphId);
    const [offset, end] = [anchor.offset, head.offset].toSorted((a, b) => a - b);
    if (text !== undefined) started = { paragraphId, offset: offset!, rest: text.slice(end) };

    const selection = getSelection();
    if (!selection || selection.anchorNode === selection.focusNode) return;
    // Of a selection with several formats, the editor would replace only a part.
    engine.surface.deleteSelection();
    const next = canvas.querySelector(`.layout-run-text[data-paragraph-id="${paragraphId}"][data-start="${offset}"]`);
    if (next?.firstChild) selection.collapse(next.firstChild, 0);
  }

  /** The editor reads the new text from the page, where a formula consists of letters. Those of a field don't count. */
  function markFormulas(isField: boolean): void {
    for (const formula of canvas.querySelectorAll('.docx-equation'))
      formula.toggleAttribute('data-docx-field', isField);
  }

  function end({ data }: CompositionEvent): void {
    markFormulas(true);
    if (!started) return;
    const { paragraphId, offset, rest } = started;
    setTimeout(() => {
      const { surface } = engine;
      if (stopped.signal.aborted || !surface) return;
      const text = readStoredParagraphText(engine, paragraphId)?.slice(offset) ?? '';
      const typed = text.slice(0, text.length - rest.length);
      const surplus = typed.endsWith(data) ? typed.slice(0, typed.length - data.length) : typed;
      if (!text.endsWith(rest) || !/^[\x21-\x7e]+$/.test(surplus)) return;
      const at = (length: number) => ({ paragraphId, offset: offset + length });
      surface.setSelection({ anchor: at(0), head: at(typed.length) });
      if (data) surface.type(data);
      else surface.deleteSelection();
    });
  }

  canvas.addEventListener('compositionstart', start, listening);
  canvas.addEventListener('compositionend', end, listening);
  // The editor has handled it by then.
  canvas.addEventListener('compositionend', () => markFormulas(false), { signal: stopped.signal });
  return () => stopped.abort();
}
