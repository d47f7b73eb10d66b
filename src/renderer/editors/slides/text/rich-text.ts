import { DOMParser as SchemaParser, DOMSerializer, Fragment, type Node, Schema } from 'prosemirror-model';
import { escapeAttribute, escapeText } from '#shared/files/xml-text';
import { retype } from '#shared/slides/retype';
import { DRAWN_TEXT_BOX, withoutSpace } from '../../../previews/slides/view/no-wrap.ts';

const EMPHASIS = ['font-weight', 'font-style', 'text-decoration-line'];
const PARAGRAPH_STYLES = [
  ...'text-align line-height margin-top margin-bottom margin-left text-indent list-style-type'.split(' '),
  ...EMPHASIS,
];
const LIST_INDENT_EM = 1.35;
const RUN_STYLES = ['color', 'font-size', 'font-family', 'letter-spacing', 'vertical-align', ...EMPHASIS];

const allowed = (properties: string[]) => (source: HTMLElement) => ({
  style: properties
    .map((name) => [name, source.style.getPropertyValue(name)])
    .filter(([, value]) => value && value !== 'transparent')
    .map(([name, value]) => `${name}: ${value}`)
    .join('; '),
});
const attrs = { style: { default: '' } };

/** The parser puts paragraphs with a bullet or a number into lists, without the indent. */
function paragraphAttributes(source: HTMLElement) {
  let [depth, list] = [0, source.closest('ul, ol')];
  for (; list; list = list.parentElement!.closest('ul, ol')) {
    depth += 1;
    source.style.marginLeft = `${depth * LIST_INDENT_EM}em`;
    // Only the outermost list can be counted without its numbers in the file.
    source.style.listStyleType = depth === 1 && list.matches('ol') ? 'decimal' : 'disc';
  }
  return allowed(PARAGRAPH_STYLES)(source);
}

/** HTML from a file is unsafe. Reading it through this schema keeps only text and the listed styles. */
export const schema = new Schema({
  nodes: {
    doc: { content: 'paragraph+' },
    paragraph: {
      content: 'inline*',
      attrs,
      parseDOM: [{ tag: 'p', getAttrs: paragraphAttributes }],
      toDOM: (node) => ['p', node.attrs, 0],
    },
    text: { group: 'inline' },
    lineBreak: { group: 'inline', inline: true, leafText: () => '\n', parseDOM: [{ tag: 'br' }], toDOM: () => ['br'] },
  },
  marks: {
    run: {
      attrs,
      parseDOM: [{ tag: 'span', getAttrs: allowed(RUN_STYLES) }],
      toDOM: (mark) => ['span', mark.attrs, 0],
    },
  },
});

export function readRichText(html = ''): Node {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return SchemaParser.fromSchema(schema).parse(body, { preserveWhitespace: true });
}

/**
 * The parser knows only the bullets of the paragraphs themselves. Those of the slide's layout are in the drawing, as are all
 * indents. `scale` converts the drawing's pixels.
 */
export function withDrawnBullets(doc: Node, drawing: HTMLElement | undefined, scale: number): Node {
  const lines = drawing?.querySelector(DRAWN_TEXT_BOX)?.children ?? [];
  if (lines.length !== doc.childCount) return doc;
  const paragraphs = doc.children.map((paragraph, index) => {
    const line = lines[index] as HTMLElement;
    const [bullet, ...runs] = Array.from(line.children, (part) => part.textContent);
    if (!bullet || withoutSpace(runs.join('')) !== withoutSpace(paragraph.textContent)) return paragraph;
    const indent = Number.parseFloat(line.style.paddingLeft) * scale;
    const own = paragraph.attrs.style || `margin-left: ${LIST_INDENT_EM}em`;
    const style = `list-style-type: disc; ${own}${indent > 0 ? `; margin-left: ${indent}px; text-indent: 0` : ''}`;
    return paragraph.type.create({ style }, paragraph.content);
  });
  return doc.copy(Fragment.from(paragraphs));
}

export const richTextToDom = (html?: string) =>
  DOMSerializer.fromSchema(schema).serializeFragment(readRichText(html).content);

export const plainTextOf = (doc: Node) => doc.children.map((paragraph) => paragraph.textContent).join('\n');

const tag = (name: string, style: string, content: string) =>
  `<${name}${style ? ` style="${escapeAttribute(style)}"` : ''}>${content}</${name}>`;

function paragraphHtml(paragraph: Node): string {
  const pieces = paragraph.children.map(({ text, marks: [run] }) => {
    if (text === undefined) return '<br>';
    return run ? tag('span', run.attrs.style, escapeText(text)) : escapeText(text);
  });
  return tag('p', paragraph.attrs.style, pieces.join(''));
}

/** `fontScale` is the percentage to which the shape shrinks its text. */
export function cleanParserHtml(html: string, fontScale = 100): string {
  if (!html) return '';
  const repaired = html
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&#10;', '<br>')
    .replace(/<[^<>]*>/g, (found) =>
      found
        // The parser writes a spacing of 20% as "20em".
        .replace(/([\d.]+)em;/g, (_, percent: string) => `${Number(percent) / 100}em;`)
        .replace(/(?<=font-size: )[\d.]+/, (size) => String((Number(size) * fontScale) / 100)),
    );
  return readRichText(repaired).children.map(paragraphHtml).join('');
}

/** Gives rich text new words as a save would: what the old and the new text share keeps its format. */
export function withPlainText(html: string | undefined, text: string): string {
  const old = readRichText(html).children;
  const hasText = (node: Node) => (node.text ?? node.textContent).trim() !== '';
  const pieces = old.map((paragraph) => paragraph.children.map((child) => child.text ?? '\n'));
  const paragraphs = retype(pieces, text).map((entry) => {
    if ('kept' in entry) return old[entry.kept]!;
    // A blank paragraph has no format of its own here.
    const template = old.slice(0, entry.template + 1).findLast(hasText) ?? old.find(hasText) ?? old[0]!;
    const content = entry.pieces.map(({ text: words, from }) => {
      if (words === '\n') return schema.node('lineBreak');
      const run = from ? old[from.paragraph]!.children[from.piece] : template.children.findLast(hasText);
      return words ? schema.text(words, run?.marks) : undefined;
    });
    return template.type.create(
      template.attrs,
      content.filter((node) => node !== undefined),
    );
  });
  return paragraphs.map(paragraphHtml).join('');
}

/** Named as in the cells of a table. */
export interface BoxFormat {
  bold: boolean;
  em: boolean;
  underline: boolean;
  align: string;
}

/** The content of an added text box, which is saved with one format for all its text. */
export function uniformContent(text: string, { bold, em, underline, align }: Partial<BoxFormat> = {}): string {
  const style = [
    align && `text-align: ${align}`,
    bold && 'font-weight: bold',
    em && 'font-style: italic',
    underline && 'text-decoration-line: underline',
  ];
  return text
    .split(/\r\n?|\n/)
    .map((line) => tag('p', style.filter(Boolean).join('; '), escapeText(line)))
    .join('');
}

export function boxFormatOf(html = ''): BoxFormat {
  const tags = html.match(/<[^<>]*>/g)?.join('') ?? '';
  return {
    bold: tags.includes('font-weight: bold'),
    em: tags.includes('font-style: italic'),
    underline: tags.includes('underline'),
    align: /text-align: (\w+)/.exec(tags)?.[1] ?? 'left',
  };
}
