import { escapeAttribute, escapeText } from '#shared/files/xml-text';
import { raisedText } from '#shared/lib/raised-text';
import { isChangedBySpreadsheets, TEXT_CELL_STYLE } from '../ui/clipboard.ts';
import { isWebAddress } from './links.ts';

export interface CopiedContent {
  /** For programs that take only text, such as chats and forms. */
  text: string;
  /** For documents and mails. */
  html: string;
}

/** What the page shows around the content. The styles also keep it out of the browser's own copies. */
const UNCOPIED = 'button, input, nav, svg, [aria-hidden="true"], .visually-hidden, [data-uncopied]';
const KEPT = /^(h\d|p|ul|li|pre|code|blockquote|thead|tbody|tr|strong|em|b|i|s|del|sub|sup)$/;
const INLINE = /^(a|b|code|del|em|i|kbd|label|mark|s|small|span|strong|sub|sup|time)$/;
const SPACED = /^(h\d|p|pre|ul|ol|table|section)$/;

/** Reads the selected part of the page in the forms in which it is copied. */
export function copySelected(selected: Range): CopiedContent {
  const { commonAncestorContainer: around } = selected;
  const element = around instanceof Element ? around : around.parentElement!;
  const table = element.matches('thead, tbody, tr') ? element.closest('table') : undefined;
  return copyContent(element.closest('pre') ?? table ?? around, selected);
}

/** Reads an element's content, or only what is selected of it, in the forms in which it is copied. */
export function copyContent(content: Node, selected?: Range): CopiedContent {
  let text = '';
  /** Line breaks at the end of the text. Reading them from a text that still grows would copy it each time. */
  let breaks = 2;
  /** The next number of each list around the current node, or NaN in a list without numbers. */
  const lists: number[] = [];
  /** The number or bullet of the list item whose text comes next. */
  let marker: string | undefined;
  let isInCell = false;
  let position: 'sub' | 'sup' | undefined;
  let isStruck = false;

  const isSelected = (node: Node) => !selected || selected.intersectsNode(node);
  const readAll = ({ childNodes }: Node): string => Array.from(childNodes, read).join('');

  function read(node: Node): string {
    const isItem = node instanceof HTMLLIElement && lists.length > 0;
    const number = isItem ? lists.pop()! : NaN;
    if (isItem) lists.push(number + 1);
    if (!isSelected(node)) return '';
    if (node instanceof Text) return readText(node);
    if (!(node instanceof HTMLElement) || node.matches(UNCOPIED)) return '';
    if (isItem) return readItem(node, number);
    const name = node.localName;
    if (name === 'br') return write('\n');
    if (name === 'td' || name === 'th') return readCell(node);
    if (INLINE.test(name)) return readInline(node);
    if (node instanceof HTMLImageElement) {
      // Another program can't read the application's own addresses, so the reader learns what was there.
      return node.src.startsWith('data:') ? node.outerHTML : write(node.alt && `[图片：${node.alt}]`);
    }
    return readBlock(node);
  }

  function write(added: string): string {
    if (!added) return '';
    // A task's box takes the place of its bullet.
    if (marker) text += '  '.repeat(lists.length - 1) + (/^[☑☐]/.test(added) ? '' : marker);
    marker = undefined;
    const raised = position ? raisedText(added, position) : added;
    // Without marks, a deleted number would read like one that is valid.
    const plain = isStruck && added.trim() ? `~~${raised}~~` : raised;
    text += isInCell ? plain.replaceAll('\n', ' ') : plain;
    breaks = /\n*$/.exec(added)![0].length;
    return escapeText(added).replaceAll('\n', '<br>');
  }

  function endLine(name: string, next: Element | null): void {
    // The page draws a long list as several ones.
    const isSpaced = SPACED.test(name) && lists.length === 0 && !(name === next?.localName && /^[ou]l$/.test(name));
    const wanted = isSpaced ? 2 : 1;
    for (; breaks < wanted; breaks += 1) text += '\n';
  }

  function readText(node: Text): string {
    const end = node === selected?.endContainer ? selected.endOffset : undefined;
    return write(node.data.slice(node === selected?.startContainer ? selected.startOffset : 0, end));
  }

  function readInline(node: HTMLElement): string {
    const address = node.getAttribute('href') ?? '';
    const outer = { position, isStruck };
    if (node.localName === 'sub' || node.localName === 'sup') position = node.localName;
    isStruck ||= node.localName === 's' || node.localName === 'del';
    const html = readAll(node);
    ({ position, isStruck } = outer);
    if (isWebAddress(address)) return `<a href="${escapeAttribute(address)}">${html}</a>`;
    return html && KEPT.test(node.localName) ? `<${node.localName}>${html}</${node.localName}>` : html;
  }

  function readBlock(node: HTMLElement): string {
    const name = node.localName;
    const isFirstInItem = marker !== undefined;
    endLine(name, node.previousElementSibling);
    if (name === 'ol') lists.push(Number(node.getAttribute('start') ?? 1));
    if (name === 'ul') lists.push(NaN);
    const skipped = node instanceof HTMLTableRowElement && selected ? skippedCells(node, selected) : 0;
    text += '\t'.repeat(skipped);
    const html = '<td></td>'.repeat(skipped) + readAll(node);
    if (name === 'ol' || name === 'ul') lists.pop();
    endLine(name, node.nextElementSibling);
    if (name === 'hr') return '<hr>';
    if (!html || (name === 'div' && isFirstInItem)) return html;
    if (name === 'table') return `<table border="1" cellspacing="0" cellpadding="5">${html}</table>`;
    if (name === 'ol') {
      const first = Number(node.getAttribute('start') ?? 1) + Array.from(node.children).findIndex(isSelected);
      return `<ol start="${first}">${html}</ol>`;
    }
    const tag = KEPT.test(name) ? name : 'div';
    return `<${tag}>${html}</${tag}>`;
  }

  function readItem(item: HTMLElement, number: number): string {
    endLine('li', null);
    const box = item.querySelector<HTMLInputElement>(':scope > input');
    const task = box ? (box.checked ? '☑ ' : '☐ ') : '';
    const { mark = '.' } = item.parentElement!.dataset;
    marker = task || (Number.isNaN(number) ? '• ' : `${String(number).padStart(mark.length, '0')}${mark.at(-1)} `);
    if (selected && !isWholeItem(item, selected)) marker = '';
    const html = readAll(item);
    marker = undefined;
    endLine('li', null);
    return html && `<li>${task}${html}</li>`;
  }

  function readCell(cell: HTMLElement): string {
    isInCell = true;
    const html = readAll(cell);
    isInCell = false;
    if (cell.nextElementSibling && isSelected(cell.nextElementSibling)) text += '\t';
    breaks = 0;
    const ownStyle = cell.getAttribute('style')?.replace(/;$/, '');
    const styles = [ownStyle, isChangedBySpreadsheets(cell.textContent) && TEXT_CELL_STYLE];
    const style = styles.filter(Boolean).join(';');
    return `<${cell.localName}${style && ` style="${style}"`}>${html}</${cell.localName}>`;
  }

  const isStructure = content instanceof Text || (content as Element).matches('ol, ul, table, pre');
  const html = isStructure ? read(content) : readAll(content);
  return { text: text.replace(/\n+$/, ''), html };
}

/** Counts the cells before a selection that begins within a row and goes on in the next one. They keep its columns. */
function skippedCells(row: HTMLTableRowElement, selected: Range): number {
  if (!row.contains(selected.startContainer) || !row.closest('table')?.rows[row.rowIndex + 1]) return 0;
  const after = selected.cloneRange();
  after.setStartAfter(row);
  // A triple click on the last cell selects up to the beginning of the next row.
  if (!after.toString().trim()) return 0;
  return Array.from(row.cells).filter((cell) => selected.comparePoint(cell, cell.childNodes.length) < 0).length;
}

/** Whether a list item is selected from its beginning, and not alone: then only its text is wanted. */
function isWholeItem(item: Element, selected: Range): boolean {
  if (!item.contains(selected.startContainer)) return true;
  const [before, after] = [selected.cloneRange(), selected.cloneRange()];
  before.setStart(item, 0);
  before.setEnd(selected.startContainer, selected.startOffset);
  after.setStartAfter(item);
  return !before.toString() && !!after.toString();
}
