/** Begins the name of a bookmark that tells the number of its page and of all pages, as in "zarn-page-3-12". */
export const PAGE_BOOKMARK = 'zarn-page-';
/** Begins the name of a bookmark before a footnote's mark. */
export const NOTE_BOOKMARK = 'zarn-note-';

const BREAKS = ['lastRenderedPageBreak', 'br', 'pageBreakBefore'];
const CONTENT = ['t', 'sym', 'drawing', 'pict', 'object', 'footnoteReference', 'endnoteReference'];

/**
 * Word stores where its pages ended, also next to breaks that the author set. The renderer would add an empty page for
 * each of those, and count a numbered paragraph twice if a page ends in it. It also ignores sections that begin a page.
 * So each page begins with a whole paragraph or table after one break.
 */
export function normalizePageBreaks(xml: Document): void {
  const blocks = Array.from(xml.getElementsByTagName('w:body')[0]?.children ?? []);
  const sections = Array.from(xml.getElementsByTagName('w:sectPr'));
  removeColumnBreaks(blocks, sections);
  const starts: { block: Element; number: number }[] = [];
  let [number, count] = [firstNumber(sections[0]) ?? 1, 1];
  /** What the block follows: text, a break, or the end of a page that still lacks a break. */
  let after: 'text' | 'break' | 'page' = 'break';
  let previous: Element | undefined;

  for (const block of blocks.filter(({ tagName }) => tagName === 'w:p' || tagName === 'w:tbl')) {
    const found = takeBreaks(block);
    if (found.isFirst && after === 'text') {
      after = 'page';
      number += 1;
      count += 1;
    }
    if (after === 'page') addBreak(xml, previous!, block);
    if (after !== 'text') starts.push({ block, number });

    const section = block.tagName === 'w:p' && block.getElementsByTagName('w:sectPr')[0];
    const next = section ? sections[sections.indexOf(section) + 1] : undefined;
    const endsSection = !!next && next.getElementsByTagName('w:type')[0]?.getAttribute('w:val') !== 'continuous';
    const ended = Math.max(found.count, endsSection ? 1 : 0);
    after = found.isLast ? 'break' : endsSection || found.isWithin ? 'page' : 'text';
    number = (endsSection && firstNumber(next)) || number + ended;
    count += ended;
    previous = block;
  }
  for (const start of starts) addBookmark(xml, start.block, `${PAGE_BOOKMARK}${start.number}-${count}`);
}

/** Word notes the end of each column as it does that of a page. Removes those after which the page goes on. */
function removeColumnBreaks(blocks: Element[], sections: Element[]): void {
  /** The column of its page, from 0. Before the first text of a section or page, Word notes where that begins. */
  let column = -1;
  let section = 0;
  for (const block of blocks) {
    const count = Number(sections[section]?.getElementsByTagName('w:cols')[0]?.getAttribute('w:num')) || 1;
    for (const mark of block.querySelectorAll(String(['lastRenderedPageBreak', 'br[*|type="page"]', ...CONTENT]))) {
      if (mark.localName === 'br') column = -1;
      else if (mark.localName !== 'lastRenderedPageBreak') column = Math.max(column, 0);
      else if ((column = (column + 1) % count) > 0) mark.remove();
    }
    if (block.tagName === 'w:p' && block.getElementsByTagName('w:sectPr')[0]) {
      section += 1;
      column = -1;
    }
  }
}

/** Removes Word's own breaks. Returns where the block has any, and how many pages end in it. */
function takeBreaks(block: Element) {
  const isTable = block.tagName === 'w:tbl';
  let [isFirst, isWithin, hasContent, count] = [false, false, false, 0];
  let authorsBreak: Element | undefined;
  let row: Element | null = null;
  for (const mark of block.querySelectorAll(String([...BREAKS, ...CONTENT]))) {
    if (mark.localName === 'br') {
      if (mark.getAttribute('w:type') === 'page') authorsBreak = mark;
    } else if (!BREAKS.includes(mark.localName)) {
      if (authorsBreak) count += 1;
      authorsBreak = undefined;
      hasContent = true;
    } else if (mark.getAttribute('w:val') !== '0' && !mark.closest('txbxContent')) {
      // Each cell of a row that continues on the next page has a break.
      const isSameRow = isTable && row !== null && mark.closest('tr') === row;
      if (!hasContent && !authorsBreak) isFirst = true;
      else if (!authorsBreak && !isSameRow) {
        count += 1;
        isWithin = !isTable;
      }
      row = mark.closest('tr');
      mark.remove();
    }
  }
  const isLast = !!authorsBreak && !isTable;
  return { isFirst, isWithin, isLast, count: count + (isLast ? 1 : 0) };
}

/** The renderer numbers the footnotes of each page from 1. Marks them with their numbers. */
export function numberFootnotes(xml: Document): void {
  const isPerPage = xml.querySelector('footnotePr > numRestart')?.getAttribute('w:val') === 'eachPage';
  const notes = isPerPage ? [] : Array.from(xml.getElementsByTagName('w:footnoteReference'));
  for (const [index, note] of notes.entries()) {
    note.closest('r')?.before(create(xml, 'bookmarkStart', { name: `${NOTE_BOOKMARK}${index + 1}` }));
  }
}

function addBreak(xml: Document, previous: Element, block: Element): void {
  if (previous.tagName === 'w:p') {
    const pageBreak = create(xml, 'br', { type: 'page' });
    previous.appendChild(create(xml, 'r')).append(pageBreak);
    return;
  }
  const properties = block.getElementsByTagName('w:pPr')[0] ?? create(xml, 'pPr');
  properties.append(create(xml, 'pageBreakBefore'));
  block.prepend(properties);
}

function addBookmark(xml: Document, block: Element, name: string): void {
  const paragraph = block.tagName === 'w:p' ? block : block.getElementsByTagName('w:p')[0];
  const bookmark = create(xml, 'bookmarkStart', { name });
  const properties = paragraph?.getElementsByTagName('w:pPr')[0];
  if (properties) properties.after(bookmark);
  else paragraph?.prepend(bookmark);
}

function create(xml: Document, name: string, attributes: Record<string, string> = {}): Element {
  const namespace = xml.documentElement.namespaceURI;
  const element = xml.createElementNS(namespace, `w:${name}`);
  for (const [key, value] of Object.entries(attributes)) element.setAttributeNS(namespace, `w:${key}`, value);
  return element;
}

function firstNumber(section: Element | undefined): number | undefined {
  const start = section?.getElementsByTagName('w:pgNumType')[0]?.getAttribute('w:start');
  return start ? Number(start) || undefined : undefined;
}
