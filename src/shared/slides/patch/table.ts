import {
  attributeOf,
  contentOf,
  editAll,
  editChildren,
  editFirst,
  findElement,
  findElements,
  replaceSpan,
  withAttributes,
} from '../../files/xml-text.ts';
import type { TableCellStylePatch, TableCellText } from '../snapshot/table-styles.ts';
import { DEFAULT_SLIDE_CX, FILLS, applySteps, fillOf } from './drawing.ts';
import { patchRunAttributes, patchRunProperties, patchShapeText } from './text.ts';

export const ALIGNMENTS: Record<string, string | undefined> = { left: 'l', center: 'ctr', right: 'r' };
const MERGE_ATTRIBUTES = ['gridSpan', 'rowSpan', 'hMerge', 'vMerge'];

export function patchTableCellAlign(body: string, align: string): string {
  const algn = ALIGNMENTS[align];
  if (!algn) return body;
  return editAll(body, 'a:p', ({ xml }) => {
    if (!contentOf(xml)) return xml;
    const aligned = editFirst(xml, 'a:pPr', (properties) => withAttributes(properties, { algn }));
    return aligned ?? editChildren(xml, { insert: `<a:pPr algn="${algn}"/>`, before: 'all' });
  });
}

export function patchTableCellStyles(
  block: string,
  patches: TableCellStylePatch[],
  slideCx = DEFAULT_SLIDE_CX,
): string | null {
  return editFirst(block, 'a:tbl', (table) => {
    const isMerged = (cell: string) => MERGE_ATTRIBUTES.some((name) => attributeOf(cell, name) !== undefined);
    if ([...findElements(table, 'a:tc')].some(({ xml }) => isMerged(xml))) return null;
    return applySteps(
      table,
      patches.map(
        (patch) => (xml) => editTableCell(xml, patch.row, patch.col, (cell) => patchCell(cell, patch, slideCx)),
      ),
    );
  });
}

export function patchTableCellTexts(block: string, texts: TableCellText[]): string | null {
  return applySteps(
    block,
    texts.map(
      ({ row, col, text }) =>
        (xml) =>
          editTableCell(xml, row, col, (cell) => patchShapeText(withTextBody(cell), text)),
    ),
  );
}

/** Some programs leave out the text body of an empty cell. */
function withTextBody(cell: string): string {
  if (findElement(cell, 'a:txBody')) return cell;
  return editChildren(cell, { insert: '<a:txBody><a:bodyPr/><a:lstStyle/><a:p/></a:txBody>', before: 'all' });
}

/** Rows and columns count from 0. */
function editTableCell(table: string, row: number, col: number, edit: (cell: string) => string | null) {
  const line = [...findElements(table, 'a:tr')][row];
  const cell = line && [...findElements(line.xml, 'a:tc')][col];
  const edited = cell ? edit(cell.xml) : null;
  return edited === null ? null : replaceSpan(table, line!, replaceSpan(line!.xml, cell!, edited));
}

function patchCell(cell: string, patch: TableCellStylePatch, slideCx: number): string | null {
  const { row: _row, col: _col, fill, ...text } = patch;
  const patchText = (body: string) =>
    patchTableCellAlign(patchRunAttributes(patchRunProperties(body, text), text, slideCx), text.align ?? '');
  const patchFill = (properties: string) =>
    editChildren(properties, { remove: FILLS, insert: fillOf(fill!, 'FFFFFF'), before: ['a:headers', 'a:extLst'] });
  return applySteps(cell, [
    Object.keys(text).length > 0 && ((xml) => editFirst(xml, 'a:txBody', patchText)),
    fill !== undefined && ((xml) => editFirst(xml, 'a:tcPr', patchFill)),
  ]);
}
