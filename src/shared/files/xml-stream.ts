import { SaxesParser } from 'saxes';

export type XmlAttributes = Partial<Record<string, string>>;

/** Names come without their prefix. `parents` lists the open elements around this one, outermost first. */
interface XmlHandlers {
  open?(name: string, attributes: XmlAttributes, parents: readonly string[]): void;
  /** `text` is the character data since the last tag: the content of an element without children. */
  close?(name: string, text: string, parents: readonly string[]): void;
}

const localName = (name: string) => name.slice(name.indexOf(':') + 1);

/** Throws on malformed XML. Entities that the document declares are never expanded. */
export function streamXml(xml: string, handlers: XmlHandlers): void {
  const parser = new SaxesParser();
  const parents: string[] = [];
  let text = '';
  const addText = (piece: string) => void (text += piece);
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.on('opentag', (tag) => {
    const name = localName(tag.name);
    const attributes = Object.entries(tag.attributes)
      .filter(([key]) => !key.startsWith('xmlns'))
      .map(([key, value]) => [localName(key), value] as const);
    handlers.open?.(name, Object.fromEntries(attributes), parents);
    parents.push(name);
    text = '';
  });
  parser.on('closetag', () => {
    const name = parents.pop()!;
    handlers.close?.(name, text, parents);
    text = '';
  });
  parser.write(xml).close();
}

export interface XmlElement {
  name: string;
  attributes: XmlAttributes;
  children: XmlElement[];
}

/** For parts of which most is needed. Leaves out the texts. */
export function parseXmlTree(xml: string): XmlElement {
  const document: XmlElement = { name: '', attributes: {}, children: [] };
  const open = [document];
  streamXml(xml, {
    open(name, attributes) {
      const element = { name, attributes, children: [] };
      open.at(-1)!.children.push(element);
      open.push(element);
    },
    close: () => void open.pop(),
  });
  return document.children[0]!;
}

export const isXmlTrue = (value: string | undefined) => value === '1' || value === 'true';
export const isXmlFalse = (value: string | undefined) => value === '0' || value === 'false';
