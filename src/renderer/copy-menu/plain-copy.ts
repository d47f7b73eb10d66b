import { escapeAttribute, escapeText } from '#shared/files/xml-text';
import { isWebAddress } from '../markdown/links.ts';

/** The browser needs about a second to describe the looks of this many elements. */
const MAX_FORMATTED = 8000;

/** What the page shows around the content. The styles also keep it out of a usual copy. */
const UNCOPIED = 'button, nav, svg, [aria-hidden="true"], .visually-hidden, [data-uncopied]';
const KEPT = /^(h\d|p|ul|ol|li|pre|code|blockquote|table|thead|tbody|tr|th|td|strong|em|b|i|s|del|sub|sup|hr)$/;
const INLINE = /^(a|b|code|del|em|i|img|input|kbd|label|mark|s|small|span|strong|sub|sup|td|th|time)$/;
const SPACED = /^(h\d|p|pre|table|section)$/;

interface Copy {
  text: string;
  html: string;
  /** Line breaks at the end of the text. Reading them from a text that still grows would copy it each time. */
  breaks: number;
}

/** Returns the selection's text and structure if it is too long to be copied as it looks. */
export function plainCopy(range: Range): Pick<Copy, 'text' | 'html'> | undefined {
  const content = range.cloneContents();
  if (content.querySelectorAll('*').length <= MAX_FORMATTED) return undefined;
  const copy: Copy = { text: '', html: '', breaks: 2 };
  for (const node of content.childNodes) append(copy, node);
  return { text: copy.text.trimEnd(), html: copy.html };
}

function append(copy: Copy, node: Node): void {
  if (node instanceof Text) {
    if (!node.data) return;
    copy.text += node.data;
    copy.breaks = /\n*$/.exec(node.data)![0].length;
    copy.html += escapeText(node.data).replaceAll('\n', '<br>');
    return;
  }
  if (!(node instanceof Element) || node.matches(UNCOPIED)) return;
  const name = node.localName;
  const isBlock = !INLINE.test(name);
  if (isBlock) endLine(copy, SPACED.test(name));
  const address = name === 'a' ? (node.getAttribute('href') ?? '') : '';
  const [start, end] = isWebAddress(address) ? [`a href="${escapeAttribute(address)}"`, 'a'] : tagsOf(name, isBlock);
  if (start) copy.html += `<${start}>`;
  for (const child of node.childNodes) append(copy, child);
  if (end) copy.html += `</${end}>`;
  if (isBlock) endLine(copy, SPACED.test(name));
  else if (node.matches('td, th') && node.nextElementSibling) copy.text += '\t';
}

function tagsOf(name: string, isBlock: boolean): [start?: string, end?: string] {
  if (name === 'br' || name === 'hr') return [name];
  if (name === 'table') return ['table border="1" cellspacing="0" cellpadding="5"', name];
  if (KEPT.test(name)) return [name, name];
  return isBlock ? ['div', 'div'] : [];
}

function endLine(copy: Copy, isSpaced: boolean): void {
  for (; copy.breaks < (isSpaced ? 2 : 1); copy.breaks += 1) copy.text += '\n';
}
