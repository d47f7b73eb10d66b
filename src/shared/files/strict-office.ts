import { EditableArchive } from './editable-archive.ts';

type LengthUnit = keyof typeof TWIPS;

const STRICT = 'http://purl.oclc.org/ooxml/';
const USUAL = 'http://schemas.openxmlformats.org/';
const TWIPS = { pt: 20, pc: 240, pi: 240, in: 1440, mm: 1440 / 25.4, cm: 1440 / 2.54 };
const EMU_PER_TWIP = 635;
/** Word counts these in half points. */
const HALF_POINTS = ['sz', 'szCs', 'kern', 'position', 'hps', 'hpsRaise', 'hpsBaseText'];
/** Their values are texts or formats, which may look like a measure. */
const TEXT_ELEMENTS = ['alias', 'tag', 'lvlText', 'docPart'];
const TEXT_ATTRIBUTES = ['name', 'descr', 'title', 'tooltip', 'formatCode', 'displayText', 'value'];

/**
 * Office can save a file as "Strict Open XML", with other namespaces, and numbers that have a unit. Returns such a file
 * in the usual form, which all programs know, and any other as it is. Check the archive's limits first.
 */
export function toUsualForm(file: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  const archive = new EditableArchive(file);
  if (!archive.read('_rels/.rels')?.includes(STRICT)) return file;
  for (const name of archive.names.filter((each) => /\.(?:xml|rels)$/i.test(each))) {
    const xml = archive.read(name)!;
    if (xml.includes(STRICT)) archive.write(name, withPlainNumbers(withUsualNames(xml)));
  }
  return archive.toBytes();
}

function withUsualNames(xml: string): string {
  return xml
    .replace(/\s(?:\w+:)?conformance="strict"/, '')
    .replaceAll(`${STRICT}officeDocument/relationships/metadata/`, `${USUAL}package/2006/relationships/metadata/`)
    .replace(/http:\/\/purl\.oclc\.org\/ooxml\/(\w+)\//g, `${USUAL}$1/2006/`)
    .replace(/(\/2006\/(?:relationships\/)?(?:extended|custom))Properties"/g, '$1-properties"');
}

function withPlainNumbers(xml: string): string {
  return xml.replace(/<(?!v:|o:)(\w+):(\w+)\s[^<>]*\d(?:%|p[tci]|in|[mc]m)"[^<>]*>/g, (tag, prefix: string, name) =>
    TEXT_ELEMENTS.includes(name)
      ? tag
      : tag.replace(/(\w+)="(-?[\d.]+)(%|p[tci]|in|[mc]m)"/g, (measure, attribute: string, value, unit) => {
          if (TEXT_ATTRIBUTES.includes(attribute)) return measure;
          const factor = unit === '%' ? percentIn(prefix, attribute) : lengthIn(prefix, name, unit);
          return `${attribute}="${Math.round(value * factor)}"`;
        }),
  );
}

/** Word has table widths in fiftieths of a per cent, and drawings have everything in thousandths. */
function percentIn(prefix: string, attribute: string): number {
  if (prefix === 'w') return attribute === 'w' ? 50 : 1;
  return prefix === 'c' ? 1 : 1000;
}

function lengthIn(prefix: string, element: string, unit: LengthUnit): number {
  if (prefix !== 'w') return TWIPS[unit] * EMU_PER_TWIP;
  return HALF_POINTS.includes(element) ? TWIPS[unit] / 10 : TWIPS[unit];
}
