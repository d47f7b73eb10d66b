import { SaxesParser } from 'saxes';
import { escapeAttribute, escapeText } from '#shared/files/xml-text';

/** An ActiveX control, the data source of a form letter, and the address to which relative ones are added. */
const LOADING = new Set(['control', 'mailMerge', 'HyperlinkBase']);
const ADDRESSES = new Set(['src', 'href', 'schemaLocation', 'manifestLocation']);
/** A place in the same part, embedded data, or the id of a relationship. */
const INNER_ADDRESS = /^(?:#|data:|\w*$)/;
const OUTSIDE = /^\s*(?:[a-z][\w+.-]*:|[\\/]{2})/i;

/** Fields that depend on the page or are drawn without a stored result. None of them reads a file. */
const DRAWN_FIELDS =
  /^\s*(?:=|(?:PAGE|NUMPAGES|SECTION|SECTIONPAGES|STYLEREF|IF|DATE|TIME|TOC|EQ|SYMBOL|ADVANCE|LISTNUM|AUTONUM|AUTONUMLGL|AUTONUMOUT|FORMTEXT|FORMCHECKBOX|FORMDROPDOWN|MACROBUTTON|GOTOBUTTON|DISPLAYBARCODE)\b)/i;
/** The instruction of a field that always keeps its stored result. */
const KEEP_RESULT = ' ADDIN ';

const localName = (name: string) => name.slice(name.indexOf(':') + 1);
const safeInstruction = (instruction: string) => (DRAWN_FIELDS.test(instruction) ? instruction : KEEP_RESULT);

/**
 * Writes a part of an office document anew, without any address that an office program could request when it opens the
 * document. Throws on malformed XML.
 */
export function unlinkedXml(xml: string): string {
  const parser = new SaxesParser();
  const written = ['<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'];
  /** For each open field, where the pieces of its instruction are in `written`. */
  const fields: number[][] = [];
  let isInstruction = false;
  /** Counts the open elements from the one that is left out. */
  let leftOut = 0;

  function endField(): void {
    const pieces = fields.pop() ?? [];
    const instruction = safeInstruction(pieces.map((at) => written[at]).join(''));
    // In one piece, since an office program may skip some of the others, and find another instruction in the rest.
    for (const [index, at] of pieces.entries()) written[at] = index ? '' : instruction;
  }

  function safeValue(element: string, attribute: string, value: string): string {
    if (element === 'fldSimple' && attribute === 'instr') return safeInstruction(value);
    return ADDRESSES.has(attribute) && !INNER_ADDRESS.test(value) ? '' : value;
  }

  parser.on('opentag', ({ name, attributes, isSelfClosing }) => {
    const element = localName(name);
    if (element === 'altChunk') throw new Error("An inserted document can't be checked for links");
    if (leftOut > 0 || LOADING.has(element)) {
      leftOut += 1;
      return;
    }
    if (element === 'Relationship') unlink(attributes);
    if (element === 'fldChar') {
      const type = Object.entries(attributes).find(([key]) => localName(key) === 'fldCharType')?.[1];
      if (type === 'begin') fields.push([]);
      else if (type === 'end') endField();
    }
    isInstruction = element === 'instrText';
    const values = Object.entries(attributes).map(
      ([key, value]) => ` ${key}="${escapeAttribute(safeValue(element, localName(key), value))}"`,
    );
    written.push(`<${name}${values.join('')}${isSelfClosing ? '/' : ''}>`);
  });
  parser.on('closetag', ({ name, isSelfClosing }) => {
    if (leftOut > 0) {
      leftOut -= 1;
      return;
    }
    isInstruction = false;
    if (!isSelfClosing) written.push(`</${name}>`);
  });
  const addText = (text: string) => {
    if (leftOut > 0) return;
    if (isInstruction) {
      const field = fields.at(-1);
      if (!field) return;
      field.push(written.length);
    }
    written.push(escapeText(text));
  };
  parser.on('text', addText);
  parser.on('cdata', addText);
  parser.write(xml).close();
  while (fields.length > 0) endField();
  return written.join('');
}

/**
 * Deleting the relationship would damage the document. "NULL" is the target that Office writes for a broken link. Links to
 * click go too: a preview has none, and an office program may use one as a picture or a template.
 */
function unlink(relationship: Record<string, string>): void {
  const { TargetMode: mode = 'Internal', Target: target = '' } = relationship;
  if (mode !== 'Internal' || OUTSIDE.test(target)) relationship.Target = 'NULL';
}
