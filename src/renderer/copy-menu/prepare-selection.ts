import { copySelected } from '../markdown/content-copy.ts';
import { isWebAddress } from '../markdown/links.ts';
import { drawSelectedParts } from '../ui/copied-parts.ts';
import { selectedRange } from '../ui/selected-range.ts';
import { contentAround } from './select-content.ts';

/** Matches answers and Markdown files. As text, the browser would copy their lists without numbers. */
const PROSE = '[data-prose]';
/** The browser needs about a second to describe the looks of this many elements. */
const MAX_FORMATTED = 8000;

/**
 * Call it when the user copies. The browser then copies the selection as it is drawn, which a document can't use as it
 * is: it would lack what is far from the view, and get the light text of the dark theme and formulas as scattered
 * characters.
 */
export function prepareSelection(event: ClipboardEvent): void {
  const range = selectedRange();
  // Some views copy their selection themselves.
  if (!range || event.defaultPrevented) return;
  // Dragging past the end of a conversation also selects the composer with its draft.
  const content = contentAround(range.startContainer);
  if (content && !content.contains(range.endContainer)) range.setEnd(content, content.childNodes.length);
  const removeParts = drawSelectedParts(range);
  const restoreFormulas = showTex(range);
  const restoreLinks = removeLinks(range);
  const restore = () => {
    restoreLinks();
    restoreFormulas();
    removeParts();
  };
  if (!hasLooks(range)) {
    const { text, html } = copySelected(range);
    event.clipboardData?.setData('text/plain', text);
    event.clipboardData?.setData('text/html', html);
    event.preventDefault();
    // Before the browser lays out what has been drawn.
    return restore();
  }
  const { body } = document;
  // Not on the root element, whose theme others watch.
  body.dataset.theme = 'light';
  // After the copy, and before the window is drawn again.
  requestAnimationFrame(() => {
    delete body.dataset.theme;
    restore();
  });
}

function hasLooks(range: Range): boolean {
  const { commonAncestorContainer: around } = range;
  const element = around instanceof Element ? around : around.parentElement!;
  const isSelected = (prose: Element) => range.intersectsNode(prose);
  if (element.closest(PROSE) || Array.from(element.querySelectorAll(PROSE)).some(isSelected)) return false;
  return range.cloneContents().querySelectorAll('*').length <= MAX_FORMATTED;
}

/** Replaces the selected formulas by their TeX source. Returns a function that puts them back. */
function showTex(range: Range): () => void {
  const formulas = Array.from(document.querySelectorAll('.katex')).flatMap((formula) => {
    const tex = range.intersectsNode(formula) && formula.querySelector('annotation')?.textContent;
    return tex ? { formula, tex, nodes: Array.from(formula.childNodes) } : [];
  });
  for (const { formula, tex } of formulas) {
    // A selection that ends inside a formula would otherwise lose it.
    if (formula.contains(range.startContainer)) range.setStartBefore(formula);
    if (formula.contains(range.endContainer)) range.setEndAfter(formula);
    const mark = formula.closest('.katex-display') ? '$$' : '$';
    formula.replaceChildren(mark + tex + mark);
  }
  return () => {
    for (const { formula, nodes } of formulas) formula.replaceChildren(...nodes);
  };
}

/** Removes the addresses that only this window knows. Returns a function that puts them back. */
function removeLinks(range: Range): () => void {
  const links = Array.from(document.querySelectorAll('a[href]')).flatMap((link) => {
    const address = link.getAttribute('href')!;
    return !isWebAddress(address) && range.intersectsNode(link) ? { link, address } : [];
  });
  for (const { link } of links) link.removeAttribute('href');
  return () => {
    for (const { link, address } of links) link.setAttribute('href', address);
  };
}
