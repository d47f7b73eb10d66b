// Edits XML as text, so that everything outside the edited element stays byte for byte as it was.

const ATTRIBUTES = `(?:\\s+[^\\s=<>/]+\\s*=\\s*(?:"[^"]*"|'[^']*'))*\\s*`;
const START_TAG = new RegExp(`^\\s*<([^\\s<>/]+)${ATTRIBUTES}(/?)>`);
const NOT_A_TAG = '<!--[^]*?-->|<!\\[CDATA\\[[^]*?\\]\\]>';
const ANY_NAME = '[^\\s<>/!?]+';
// oxlint-disable-next-line no-control-regex -- These are the characters that XML can't hold.
const ILLEGAL = /[\0-\x08\v\f\x0e-\x1f\ufffe\uffff]|\p{Surrogate}/gu;
const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

export interface XmlSpan {
  name: string;
  start: number;
  end: number;
  xml: string;
}

type Names = string | readonly string[];
type AttributeValues = Record<string, string | number | undefined>;

export function escapeText(text: string): string {
  return text.replace(ILLEGAL, '').replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

export const escapeAttribute = (text: string) => escapeText(text).replaceAll('"', '&quot;').replaceAll("'", '&apos;');

export function decodeXmlText(text: string): string {
  return text.replace(/&(?:(amp|lt|gt|quot|apos)|#(\d+|x[\da-fA-F]+));/g, (whole, name?: string, number?: string) => {
    if (name) return ENTITIES[name]!;
    const code = Number(`0${number}`);
    return code <= 0x10_ff_ff ? String.fromCodePoint(code) : whole;
  });
}

/** Writes an element. Undefined attributes are left out, and without content it is self-closing. */
export function element(name: string, attributes: AttributeValues = {}, content = ''): string {
  const written = Object.entries(attributes).map(([key, value]) =>
    value === undefined ? '' : ` ${key}="${escapeAttribute(String(value))}"`,
  );
  return `<${name}${written.join('')}${content ? `>${content}</${name}>` : '/>'}`;
}

/** Yields the outermost elements with one of the names, or with any name. */
export function* findElements(xml: string, names?: Names): Generator<XmlSpan> {
  const wanted = names === undefined ? ANY_NAME : [names].flat().join('|');
  let depth = 0;
  let start = 0;
  for (const tag of xml.matchAll(new RegExp(`${NOT_A_TAG}|<(/?)(${wanted})${ATTRIBUTES}(/?)>`, 'g'))) {
    const [text, isEnd, name, isEmpty] = tag;
    if (!name || (isEnd && depth === 0)) continue;
    if (depth === 0) start = tag.index;
    depth += isEnd ? -1 : isEmpty ? 0 : 1;
    const end = tag.index + text.length;
    if (depth === 0) yield { name, start, end, xml: xml.slice(start, end) };
  }
}

export function findElement(xml: string, names: Names): XmlSpan | undefined {
  for (const span of findElements(xml, names)) return span;
  return undefined;
}

export function contentOf(xml: string): string {
  const [tag = '', , isEmpty] = START_TAG.exec(xml) ?? [];
  return isEmpty ? '' : xml.slice(tag.length, xml.lastIndexOf('</'));
}

/** The element's direct children. Their offsets count from the start of its content. */
export const childrenOf = (xml: string) => [...findElements(contentOf(xml))];

/** An element without content is written self-closing. */
export function withContent(xml: string, content: string): string {
  const [tag = '', name] = START_TAG.exec(xml) ?? [];
  const opening = tag.replace(/\/?>$/, '');
  return content ? `${opening}>${content}</${name}>` : `${opening}/>`;
}

const attributePattern = (name: string) =>
  new RegExp(`^(\\s*<[^\\s<>/]+${ATTRIBUTES}?)(\\s+${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'))`);

/** Reads an attribute of the element's own start tag. */
export function attributeOf(xml: string | undefined, name: string): string | undefined {
  const [, , , double, single] = attributePattern(name).exec(xml ?? '') ?? [];
  const value = double ?? single;
  return value && decodeXmlText(value);
}

/** Replaces each attribute in place or appends it. An undefined value removes it. */
export function withAttributes(xml: string, values: AttributeValues): string {
  const tag = START_TAG.exec(xml)?.[0] ?? '';
  let changed = tag;
  for (const [name, value] of Object.entries(values)) {
    const written = value === undefined ? '' : ` ${name}="${escapeAttribute(String(value))}"`;
    const pattern = attributePattern(name);
    changed = pattern.test(changed)
      ? changed.replace(pattern, (_, before: string) => before.trimEnd() + written)
      : changed.replace(/\s*\/?>$/, (end) => written + end);
  }
  return changed + xml.slice(tag.length);
}

export const replaceSpan = (xml: string, { start, end }: Pick<XmlSpan, 'start' | 'end'>, text: string) =>
  xml.slice(0, start) + text + xml.slice(end);

/** Edits the first element with one of the names. Returns null if there is none or the edit gives up. */
export function editFirst(xml: string, names: Names, edit: (found: string) => string | null): string | null {
  const span = findElement(xml, names);
  const edited = span ? edit(span.xml) : null;
  return edited === null ? null : replaceSpan(xml, span!, edited);
}

/** Edits the outermost elements with one of the names, or with any name. */
export function editAll(xml: string, names: Names | undefined, edit: (found: XmlSpan) => string): string {
  let result = '';
  let at = 0;
  for (const span of findElements(xml, names)) {
    result += xml.slice(at, span.start) + edit(span);
    at = span.end;
  }
  return result + xml.slice(at);
}

interface ChildEdit {
  remove?: readonly string[];
  insert?: string;
  /** The insertion goes before the first child with one of these names, or else last. */
  before?: readonly string[] | 'all';
}

/** Removes and inserts direct children of an element. */
export function editChildren(xml: string, { remove = [], insert = '', before = [] }: ChildEdit): string {
  let pending = insert;
  const content = editAll(contentOf(xml), undefined, (child) => {
    if (remove.includes(child.name)) return '';
    if (before !== 'all' && !before.includes(child.name)) return child.xml;
    const text = pending + child.xml;
    pending = '';
    return text;
  });
  return withContent(xml, content + pending);
}
