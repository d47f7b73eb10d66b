import type { ReferenceItem } from '#shared/chat/chat';
import { percentDecoded } from '#shared/lib/percent-decoded';
import { markdown, parseBlocks, parseInline } from '#shared/markdown/syntax';
import { isChangedBySpreadsheets, TEXT_CELL_STYLE } from '../ui/clipboard.ts';
import { type CopiedContent, copyContent } from './content-copy.ts';
import { isWebAddress } from './links.ts';

const { rules } = markdown.renderer;
const { escapeHtml } = markdown.utils;

rules.table_open = () => '<table border="1" cellspacing="0" cellpadding="5">';
rules.td_open = (tokens, index, options, _env, renderer) => {
  const cell = tokens[index]!;
  if (isChangedBySpreadsheets(tokens[index + 1]!.content)) {
    cell.attrSet('style', [cell.attrGet('style'), TEXT_CELL_STYLE].filter(Boolean).join(';'));
  }
  return renderer.renderToken(tokens, index, options);
};
// In a list without blank lines, the paragraphs of an item have no element.
rules.paragraph_open = (tokens, index, options, _env, renderer) =>
  tokens[index]!.hidden && tokens[index - 1]!.type === 'paragraph_close'
    ? '<br>'
    : renderer.renderToken(tokens, index, options);
rules.ordered_list_open = (tokens, index, options, _env, renderer) => {
  const list = tokens[index]!;
  if (list.markup !== '.') list.attrSet('data-mark', list.markup);
  return renderer.renderToken(tokens, index, options);
};
rules.list_item_open = (tokens, index) => {
  const isDone: unknown = tokens[index]!.meta?.isDone;
  return isDone === undefined ? '<li>' : `<li>${isDone ? '☑' : '☐'} `;
};
// As in a copied selection, formulas are TeX.
rules.math_inline = (tokens, index) => escapeHtml(`$${tokens[index]!.content}$`);
rules.math_block = (tokens, index) => `<p>${escapeHtml(`$$${tokens[index]!.content}$$`).replaceAll('\n', '<br>')}</p>`;
rules.footnote_mark = (tokens, index) => `<sup>${escapeHtml(tokens[index]!.content)}</sup>`;
// Another program can't open the others, such as a link to a file of the task.
rules.link_open = (tokens, index, options, _env, renderer) => {
  const link = tokens[index]!;
  if (!isWebAddress(link.attrGet('href') ?? '')) link.attrs = null;
  return renderer.renderToken(tokens, index, options);
};
// A document would load the picture from its address, which can tell a stranger what the agent has read.
rules.image = (tokens, index) => escapeHtml(tokens[index]!.content);

/** Converts an answer to HTML, for pasting it into a document or a mail. */
export function markdownToHtml(text: string): string {
  const { tokens, definitions } = parseBlocks(text);
  for (const token of tokens) {
    if (token.type === 'inline') token.children = parseInline(token.content, definitions);
  }
  return markdown.renderer.render(tokens, markdown.options, {});
}

function referencesToHtml(references: readonly ReferenceItem[]): string {
  if (references.length === 0) return '';
  const items = references.map(({ url, title, source }) => {
    const address = isWebAddress(url.trim()) ? ` href="${escapeHtml(url.trim())}"` : '';
    return `<li><a${address}>${escapeHtml(title || url)}</a>${source ? ` ${escapeHtml(source)}` : ''}</li>`;
  });
  return `<p>参考来源</p><ol>${items.join('')}</ol>`;
}

/** Reads an answer and its sources in the forms in which they are copied. */
export function copyMarkdown(text: string, references: readonly ReferenceItem[] = []): CopiedContent {
  const html = markdownToHtml(text) + referencesToHtml(references);
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const texts = document.createNodeIterator(body, NodeFilter.SHOW_TEXT);
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    // Elsewhere, line breaks only format the source.
    if (!node.parentElement!.closest('pre')) node.nodeValue = node.nodeValue!.replaceAll('\n', '');
  }
  for (const link of body.querySelectorAll('a[href]')) {
    const address = link.getAttribute('href')!.replace(/^mailto:/i, '');
    if (percentDecoded(link.textContent) === percentDecoded(address)) continue;
    // The digits of raised text would change.
    (link.closest('sub, sup') ?? link).after(`（${address}）`);
  }
  // Programs that read Markdown would show "__init__" in bold. Code without a text around it goes into a file or a terminal.
  if (body.childElementCount > 1) {
    for (const code of body.querySelectorAll('pre')) {
      let fence = '```';
      while (code.textContent.includes(fence)) fence += '`';
      code.textContent = `${fence}\n${code.textContent.replace(/\n?$/, '\n')}${fence}`;
    }
  }
  return { text: copyContent(body).text, html };
}
