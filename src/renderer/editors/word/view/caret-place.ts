import type { WordEngine } from '../elements/engine.ts';
import { readStoredParagraphText } from '../elements/paragraph-text.ts';

/** Where the user types. A reload gives all paragraphs new ids. */
export interface CaretPlace {
  paraId: string | null | undefined;
  text: string | undefined;
  offset: number;
}

/** Returns undefined if the user isn't in the body of the document. */
export function readCaretPlace(engine: WordEngine, canvas: HTMLElement): CaretPlace | undefined {
  const { surface } = engine;
  if (!surface || !canvas.querySelector('.docx-pages')?.contains(document.activeElement)) return undefined;
  const { paragraphId, offset } = surface.state().selection.head;
  if (!surface.session.paragraphIdsIn({ kind: 'body' }).includes(paragraphId)) return undefined;
  return { paraId: surface.session.paraIdOf(paragraphId), text: readStoredParagraphText(engine, paragraphId), offset };
}

/** Does nothing if the paragraph is gone, or if the user has gone on elsewhere. */
export function returnToCaretPlace(engine: WordEngine, { paraId, text, offset }: CaretPlace): void {
  const { surface } = engine;
  if (!surface || document.activeElement !== document.body) return;
  const textOf = (id: string) => readStoredParagraphText(engine, id);
  const ids = surface.session.paragraphIdsIn({ kind: 'body' });
  const paragraphId = (paraId && surface.session.nodeIdOf(paraId)) || ids.find((id) => text && textOf(id) === text);
  if (!paragraphId) return;
  const caret = { paragraphId, offset: Math.min(offset, textOf(paragraphId)?.length ?? 0) };
  surface.setSelection({ anchor: caret, head: caret });
  surface.focus();
}
