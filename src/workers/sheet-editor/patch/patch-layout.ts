import {
  attributeOf,
  childrenOf,
  editAll,
  editChildren,
  editFirst,
  element,
  findElement,
  findElements,
  withAttributes,
} from '#shared/files/xml-text';
import { columnLabel } from '#shared/workbook/address';
import type { LineChange } from '#shared/workbook/grid/changes';
import { type GridRange, type GridSheet, PIXELS_PER_CHARACTER, PIXELS_PER_POINT } from '#shared/workbook/grid/records';

/** What may follow the merged areas in a worksheet. The order of its parts is fixed. */
const AFTER_MERGES = new Set(
  `phoneticPr conditionalFormatting dataValidations hyperlinks printOptions pageMargins pageSetup headerFooter rowBreaks
  colBreaks customProperties cellWatches ignoredErrors smartTags drawing legacyDrawing legacyDrawingHF drawingHF picture
  oleObjects controls webPublishItems tableParts extLst mc:AlternateContent`.split(/\s+/),
);

const cellName = (row: number, column: number) => columnLabel(column + 1) + (row + 1);

const visibility = ({ isHidden }: LineChange) => (isHidden === undefined ? {} : { hidden: isHidden ? 1 : undefined });

export function patchRowSize(row: string, change: LineChange): string {
  const size = change.isResized ? { ht: change.size / PIXELS_PER_POINT, customHeight: 1 } : {};
  return withAttributes(row, { ...size, ...visibility(change) });
}

/** One `col` element can describe many columns, and is split around a changed one. `head` precedes the cells. */
export function patchColumnSizes(head: string, changes: LineChange[]): string {
  if (changes.length === 0) return head;
  const list = findElement(head, 'cols');
  let columns = childrenOf(list?.xml ?? '<cols/>').map(({ xml }) => ({
    min: Number(attributeOf(xml, 'min')),
    max: Number(attributeOf(xml, 'max')),
    xml,
  }));
  for (const change of changes) {
    const index = change.index + 1;
    const old = columns.find(({ min, max }) => min <= index && index <= max);
    const xml = old?.xml ?? element('col', { min: index, max: index });
    const hasWidth = attributeOf(xml, 'width') !== undefined;
    const width =
      change.isResized || !hasWidth ? { width: change.size / PIXELS_PER_CHARACTER, customWidth: 1 } : undefined;
    columns = [
      ...columns.filter((column) => column !== old),
      { min: index, max: index, xml: withAttributes(xml, { ...width, ...visibility(change) }) },
      ...(old && old.min < index ? [{ ...old, max: index - 1 }] : []),
      ...(old && old.max > index ? [{ ...old, min: index + 1 }] : []),
    ];
  }
  const content = columns
    .toSorted((a, b) => a.min - b.min)
    .map(({ min, max, xml }) => withAttributes(xml, { min, max }))
    .join('');
  const written = element('cols', {}, content);
  return list ? head.slice(0, list.start) + written + head.slice(list.end) : head + written;
}

/** `tail` follows the cells, up to the end of the part. */
export function patchMerges(tail: string, merges: GridRange[]): string {
  const rest = editAll(tail, undefined, ({ name, xml }) => (name === 'mergeCells' ? '' : xml));
  if (merges.length === 0) return rest;
  const next = [...findElements(rest)].find(({ name }) => AFTER_MERGES.has(name));
  const at = next?.start ?? rest.lastIndexOf('</');
  const areas = merges.map(({ startRow, startColumn, endRow, endColumn }) =>
    element('mergeCell', { ref: `${cellName(startRow, startColumn)}:${cellName(endRow, endColumn)}` }),
  );
  return rest.slice(0, at) + element('mergeCells', { count: merges.length }, areas.join('')) + rest.slice(at);
}

export function patchFreeze(head: string, { xSplit, ySplit }: GridSheet['freeze']): string {
  const pane = element('pane', {
    xSplit: xSplit || undefined,
    ySplit: ySplit || undefined,
    topLeftCell: cellName(ySplit, xSplit),
    activePane: xSplit && ySplit ? 'bottomRight' : xSplit ? 'topRight' : 'bottomLeft',
    state: 'frozen',
  });
  const insert = xSplit || ySplit ? pane : '';
  // A selection names its pane, and the frozen rows count from the first one that is shown.
  const edited = editFirst(head, 'sheetView', (view) =>
    editChildren(withAttributes(view, { topLeftCell: undefined }), {
      remove: ['pane', 'selection'],
      insert,
      before: 'all',
    }),
  );
  if (edited !== null) return edited;
  const views = element('sheetViews', {}, element('sheetView', { workbookViewId: 0 }, insert));
  const at = findElement(head, ['sheetFormatPr', 'cols'])?.start ?? head.length;
  return head.slice(0, at) + views + head.slice(at);
}
