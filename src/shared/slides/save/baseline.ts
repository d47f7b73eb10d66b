import type { EditorDeck, EditorSlide, PptEditOperation, PptTheme } from '../model.ts';
import type { ElementSnapshot } from '../snapshot/element.ts';
import { hasFormatChange } from '../snapshot/formatting.ts';
import { type SlideSnapshot, snapshotSlides } from '../snapshot/slide.ts';
import { normalizeLineBreaks } from '../text.ts';
import { normalizeTheme } from '../theme.ts';
import { type ElementPair, compareSlides } from './changes.ts';

/** The file as it was last loaded or saved, and what the editor showed of it. Never changed in place. */
export interface SurgicalBaseline {
  buffer: Uint8Array;
  /** In the file's order. */
  slides: SlideSnapshot[];
  theme?: PptTheme;
  viewportRatio?: number;
}

/** A save that wrote only these operations. */
export interface PartialSave {
  previous: SurgicalBaseline;
  operations: PptEditOperation[];
}

export function createSurgicalBaseline(
  bytes: ArrayBuffer | Uint8Array,
  deck: Pick<EditorDeck, 'slides'>,
  theme?: PptTheme,
  viewportRatio?: number,
): SurgicalBaseline {
  return refreshSurgicalBaseline(bytes, deck.slides, theme, viewportRatio);
}

/** `slides` are those that the bytes were built from, not what the editor shows by now. */
export function refreshSurgicalBaseline(
  bytes: ArrayBuffer | Uint8Array,
  slides: readonly EditorSlide[],
  theme?: PptTheme,
  viewportRatio?: number,
  partial?: PartialSave,
): SurgicalBaseline {
  const isRatio = Number.isFinite(viewportRatio) && viewportRatio! > 0;
  return {
    buffer: new Uint8Array(bytes instanceof Uint8Array ? bytes : new Uint8Array(bytes)),
    slides: partial ? withWrittenFields(slides, partial) : snapshotSlides(slides),
    theme: theme && normalizeTheme(theme),
    viewportRatio: isRatio ? viewportRatio : partial?.previous.viewportRatio,
  };
}

/** Returns copies in which the elements that a save created have their new source ids. */
export function withSourceIds(slides: readonly EditorSlide[], ids: Record<string, string> = {}): EditorSlide[] {
  return slides.map((slide) => ({
    ...slide,
    elements: slide.elements.map((element) => (ids[element.id] ? { ...element, sourceId: ids[element.id] } : element)),
  }));
}

/** Everything that was not written keeps the file's state, so that the next save still sees it as a change. */
function withWrittenFields(slides: readonly EditorSlide[], { previous, operations }: PartialSave): SlideSnapshot[] {
  const compared = compareSlides(previous.slides, slides);
  if (!compared.ok) return previous.slides;
  return compared.changes
    .toSorted((a, b) => a.index - b.index)
    .map(({ index, before, pairs }) => ({
      ...before,
      elements: before.elements.map((element) => {
        const pair = element.sourceId && pairs.find((each) => each.before === element);
        if (!pair) return element;
        const own = operations.filter(
          ({ slideIndex, sourceId }) => slideIndex === index && sourceId === element.sourceId,
        );
        return own.reduce((result, operation) => ({ ...result, ...writtenBy(operation, result, pair) }), element);
      }),
    }));
}

function writtenText({ before, after }: ElementPair): Partial<ElementSnapshot> {
  if (after.type === 'table' || before.text === after.text) return {};
  const { text, paragraphs, contentStyleSignature } = after;
  // The new formats are not in the file. With the old ones, the next save still refuses them.
  return hasFormatChange(before.paragraphs, paragraphs) ? { text } : { text, paragraphs, contentStyleSignature };
}

function writtenBy(operation: PptEditOperation, element: ElementSnapshot, pair: ElementPair): Partial<ElementSnapshot> {
  const { left, top, width, height, rotate, fill } = pair.after;
  switch (operation.kind) {
    case 'text':
      return writtenText(pair);
    case 'geometry':
      return { left, top, width, height, rotate };
    case 'fill':
      return { fill };
    case 'table-cell': {
      const [row, col] = [operation.row - 1, operation.col - 1];
      const tableCells = element.tableCells.with(row, element.tableCells[row]!.with(col, operation.text));
      const text = tableCells.map((cells) => cells.join('\t')).join('\n');
      return { tableCells, text, tableText: normalizeLineBreaks(text) };
    }
  }
}
