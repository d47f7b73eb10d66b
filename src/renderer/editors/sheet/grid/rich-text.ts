import {
  type ICellData,
  type IDocumentData,
  type ITextRun,
  type Nullable,
  createDocumentModelWithStyle,
  defaultTheme,
} from '@univerjs/presets';
import { type TextRange, withRaisedParts } from '#shared/lib/raised-text';
import { BASELINES, CELL_TYPE, type GridCell, type GridStyle, type TextRun } from '#shared/workbook/grid/records';

const RAISED = BASELINES.indexOf('superscript');

/** The grid gives typed text the colour of its own interface, which the user didn't choose. */
export function withoutTypingColor(style: GridStyle | null | undefined): GridStyle {
  const { cl, ...rest } = style ?? {};
  return cl?.rgb === defaultTheme.gray[900] ? rest : (style ?? {});
}

/** What a part of a text can have. With the rest of the cell's style, a new fill would count as a change of the text. */
const fontOf = ({ ff, fs, bl, it, ul, st, cl, va }: GridStyle): string =>
  JSON.stringify({ ff, fs, bl, it, ul, st, cl, va });

/** A text with several lines or formats is a small document, whose paragraphs end in "\r". */
export function readRichText(
  { dataStream, textRuns = [] }: NonNullable<IDocumentData['body']>,
  cellStyle: GridStyle,
): GridCell {
  const text = dataStream.replace(/\r?\n$/, '').replaceAll('\r', '\n');
  const runs: TextRun[] = [];
  let at = 0;
  for (const { st, ed, ts } of textRuns) {
    // In a file, a run with a format of its own inherits nothing from the cell.
    const full = fontOf({ ...cellStyle, ...withoutTypingColor(ts as GridStyle) });
    const style = full === fontOf(cellStyle) ? undefined : (JSON.parse(full) as GridStyle);
    runs.push({ text: text.slice(at, st) }, { text: text.slice(st, ed), style });
    at = ed;
  }
  runs.push({ text: text.slice(at) });
  const written = runs.filter((run) => run.text);
  return {
    v: text || undefined,
    t: CELL_TYPE.forcedText,
    runs: written.some(({ style }) => style) ? written : undefined,
  };
}

/** The reverse of `readRichText`. */
export function toRichText(runs: TextRun[], { ff, fs, bl, it, ul, st, cl }: GridStyle): IDocumentData {
  const font = JSON.parse(JSON.stringify({ ff, fs, bl, it, ul, st, cl })) as object;
  const text = runs.map((run) => run.text.replaceAll('\n', '\r')).join('');
  const rich = createDocumentModelWithStyle(text, font).getSnapshot();
  let at = 0;
  rich.body!.textRuns = runs.map((run) => {
    const ts = { ...font, ...run.style } as ITextRun['ts'];
    return { st: at, ed: (at += run.text.length), ts };
  });
  rich.body!.paragraphs = Array.from(`${text}\r`.matchAll(/\r/g), ({ index }) => ({
    startIndex: index,
    paragraphId: `paragraph-${index}`,
  }));
  return rich;
}

/** The text as it looks if some of its letters are raised. Undefined if none are. */
export function raisedTextOf(cell: Nullable<ICellData>): string | undefined {
  const { dataStream = '', textRuns = [] } = cell?.p?.body ?? {};
  const raised = textRuns.flatMap(({ st, ed, ts }): TextRange[] => (ts?.va === RAISED ? [[st, ed]] : []));
  return raised.length > 0
    ? withRaisedParts(dataStream, raised)
        .replace(/\r?\n$/, '')
        .replaceAll('\r', '\n')
    : undefined;
}
