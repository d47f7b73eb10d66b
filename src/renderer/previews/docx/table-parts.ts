/** The flags of a table in the number that older files have instead of attributes. */
const LOOK = { firstRow: 0x20, lastRow: 0x40, firstColumn: 0x80, lastColumn: 0x100, noHBand: 0x200 };

/**
 * The renderer gives the first row, the bands and the outer columns their formats only where the file marks them. Word
 * does so, but most other programs leave it to the reader.
 */
export function markTableParts(xml: Document): void {
  const tables = Array.from(xml.getElementsByTagName('w:tbl')).filter(
    (table) => table.getElementsByTagName('w:tblLook')[0] && !table.getElementsByTagName('w:cnfStyle')[0],
  );
  for (const table of tables) markParts(table, table.getElementsByTagName('w:tblLook')[0]!);
}

function markParts(table: Element, look: Element): void {
  const has = (flag: keyof typeof LOOK) => {
    const value = look.getAttribute(`w:${flag}`);
    if (value) return !['0', 'false', 'off'].includes(value);
    return (Number.parseInt(look.getAttribute('w:val') ?? '', 16) & LOOK[flag]) > 0;
  };
  const rows = childrenOf(table, 'w:tr');
  const bandsFrom = has('firstRow') ? 1 : 0;
  const bandsTo = rows.length - (has('lastRow') ? 1 : 0);
  for (const [index, row] of rows.entries()) {
    if (index < bandsFrom) mark(row, 'w:trPr', 'firstRow');
    else if (index >= bandsTo) mark(row, 'w:trPr', 'lastRow');
    else if (!has('noHBand')) mark(row, 'w:trPr', (index - bandsFrom) % 2 ? 'evenHBand' : 'oddHBand');
    const cells = childrenOf(row, 'w:tc');
    if (cells[0] && has('firstColumn')) mark(cells[0], 'w:tcPr', 'firstColumn');
    if (cells.length > 1 && has('lastColumn')) mark(cells.at(-1)!, 'w:tcPr', 'lastColumn');
  }
}

const childrenOf = (element: Element, name: string) => Array.from(element.children).filter((c) => c.nodeName === name);

function mark(element: Element, propertiesName: string, part: string): void {
  const create = (name: string) => element.ownerDocument.createElementNS(element.namespaceURI, name);
  let properties = childrenOf(element, propertiesName)[0];
  if (!properties) element.prepend((properties = create(propertiesName)));
  const style = create('w:cnfStyle');
  style.setAttributeNS(element.namespaceURI, `w:${part}`, '1');
  properties.prepend(style);
}

const DISPLAY: Record<string, string> = { table: 'table', tr: 'table-row', td: 'table-cell', p: 'block' };
const SEPARATORS: Record<string, string> = { td: '\t', p: '\n' };

/**
 * As text, the browser would copy no tabs for blank cells at the start of a row, nor for merged ones. Adds them, and
 * line breaks between a cell's paragraphs. They count only during the copy, while the style sheet draws a row as a line.
 */
export function separateCells(element: HTMLElement): void {
  for (const part of element.querySelectorAll<HTMLElement>('table, tr, td, td > p')) {
    // In a copy with formats, an element's own style comes before the style sheet. So the table stays one.
    part.style.display ||= DISPLAY[part.localName]!;
    if (part.localName === 'tr') part.style.whiteSpace = 'normal';
    const separator = SEPARATORS[part.localName];
    if (separator && part.previousElementSibling) part.before(separator);
  }
}
