import type { WordEngine } from '../elements/engine.ts';
import { readStoredParagraphText } from '../elements/paragraph-text.ts';

/**
 * At the start of a numbered paragraph the editor keeps the first letter typed into an input method ("n你好").
 * This removes such leftovers. Returns a function that stops.
 */
export function repairCompositions(engine: WordEngine, canvas: HTMLElement): () => void {
  const stopped = new AbortController();
  const listening = { capture: true, signal: stopped.signal };
  let started: { paragraphId: string; rest: string } | undefined;

  function start({ target }: CompositionEvent): void {
    started = undefined;
    if (!engine.surface || !(target as Element).closest('.docx-pages')) return;
    engine.surface.flushPendingInput();
    const { anchor, head } = engine.surface.state().selection;
    const { paragraphId } = anchor;
    if (paragraphId !== head.paragraphId || Math.min(anchor.offset, head.offset) > 0) return;
    const text = readStoredParagraphText(engine, paragraphId);
    if (text !== undefined) started = { paragraphId, rest: text.slice(Math.max(anchor.offset, head.offset)) };
  }

  function end({ data }: CompositionEvent): void {
    if (!started) return;
    const { paragraphId, rest } = started;
    setTimeout(() => {
      const { surface } = engine;
      if (stopped.signal.aborted || !surface) return;
      const text = readStoredParagraphText(engine, paragraphId) ?? '';
      const surplus = text.length - data.length - rest.length;
      if (surplus <= 0 || !text.endsWith(data + rest) || !/^[\x21-\x7e]+$/.test(text.slice(0, surplus))) return;
      const at = (offset: number) => ({ paragraphId, offset });
      surface.setSelection({ anchor: at(0), head: at(surplus) });
      surface.deleteSelection();
      surface.setSelection({ anchor: at(data.length), head: at(data.length) });
    });
  }

  canvas.addEventListener('compositionstart', start, listening);
  canvas.addEventListener('compositionend', end, listening);
  return () => stopped.abort();
}
