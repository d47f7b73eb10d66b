import {
  attributeOf,
  childrenOf,
  contentOf,
  editAll,
  editChildren,
  element,
  findElement,
  withAttributes,
  withContent,
} from '#shared/files/xml-text';
import {
  BASELINES,
  BORDER_SIDES,
  BORDER_STYLES,
  DOUBLE_UNDERLINE,
  type GridBorderSide,
  type GridColor,
  type GridStyle,
  HORIZONTAL,
  VERTICAL,
  WRAP,
} from '#shared/workbook/grid/records';
import { toArgb } from '../stored-values.ts';

// The order of children that the file format demands.
const SECTIONS = 'numFmts fonts fills borders cellStyleXfs cellXfs cellStyles dxfs tableStyles colors extLst'.split(
  ' ',
);
const FONT = 'b i strike condense extend outline shadow u vertAlign sz color name rFont family charset scheme'.split(
  ' ',
);
const BORDER = 'start left end right top bottom diagonal vertical horizontal'.split(' ');

/** What a list starts with if the file has none. */
const FIRST_ENTRIES = {
  numFmts: '',
  fonts: '<font><sz val="11"/></font>',
  fills: '<fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill>',
  borders: '<border/>',
  cellXfs: '<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>',
};
const FIRST_CUSTOM_FORMAT = 164;

type List = keyof typeof FIRST_ENTRIES;
type Aspects<T> = (style: GridStyle) => Record<string, T>;

const valued = (name: string, val: string | number | null | undefined) => (val ? element(name, { val }) : '');

function colored(name: string, color: GridColor | null | undefined): string {
  const rgb = toArgb(color);
  return rgb ? element(name, { rgb }) : '';
}

const fontChildren: Aspects<string> = ({ bl, it, st, ul, va, fs, cl, ff }) => ({
  b: bl ? '<b/>' : '',
  i: it ? '<i/>' : '',
  strike: st?.s ? '<strike/>' : '',
  u: ul?.s ? element('u', { val: ul.t === DOUBLE_UNDERLINE ? 'double' : undefined }) : '',
  vertAlign: valued('vertAlign', BASELINES[va ?? 0]),
  sz: valued('sz', fs),
  color: colored('color', cl),
  name: valued('name', ff),
});

/** Puts the properties of every font in a part into the demanded order. */
export const withOrderedFonts = (xml: string) =>
  editAll(xml, ['font', 'rPr'], (font) => {
    const children = childrenOf(font.xml).toSorted((a, b) => FONT.indexOf(a.name) - FONT.indexOf(b.name));
    return withContent(font.xml, children.map((child) => child.xml).join(''));
  });

/** The properties of a run inside a cell's text. */
export const runProperties = (style: GridStyle) =>
  element('rPr', {}, Object.values({ ...fontChildren(style), name: valued('rFont', style.ff) }).join(''));

const borderChildren: Aspects<string> = ({ bd }) => {
  const side = (name: string, line: GridBorderSide | null | undefined) =>
    [
      name,
      line?.s ? element(name, { style: BORDER_STYLES[line.s] ?? 'thin' }, colored('color', line.cl)) : element(name),
    ] as const;
  const sides = Object.entries(BORDER_SIDES).map(([key, name]) => side(name, bd?.[key as keyof typeof BORDER_SIDES]));
  return Object.fromEntries([...sides, side('diagonal', bd?.tl_br ?? bd?.bl_tr)]);
};

const diagonals: Aspects<1 | undefined> = ({ bd }) => ({
  diagonalDown: bd?.tl_br?.s ? 1 : undefined,
  diagonalUp: bd?.bl_tr?.s ? 1 : undefined,
});

/** The rotation of letters that stand below each other. */
const STACKED = 255;

const alignmentAttributes: Aspects<string | number | undefined> = ({ ht, vt, tb, stf, tr }) => ({
  horizontal: HORIZONTAL[ht ?? 0],
  vertical: VERTICAL[vt ?? 0],
  wrapText: tb === WRAP ? 1 : undefined,
  shrinkToFit: stf || undefined,
  textRotation: tr?.v ? STACKED : rotationOf(tr?.a),
});

/** The file counts 1 to 90 upwards and 91 to 180 downwards. */
function rotationOf(degrees: number | undefined): number | undefined {
  if (!degrees) return undefined;
  return Math.round(degrees < 0 ? -degrees : 90 + degrees);
}

const withChild = (xml: string, order: string[], name: string, insert: string) =>
  editChildren(xml, { remove: [name], insert, before: order.slice(order.indexOf(name) + 1) });

const withChildren = (xml: string, order: string[], children: Record<string, string>) =>
  Object.entries(children).reduce((result, [name, child]) => withChild(result, order, name, child), xml);

/**
 * Appends cell formats to a styles part. A new format is the cell's old one with only the changed properties
 * replaced, so theme colours, protection and whatever else the grid doesn't know stay as they are.
 */
export class StyleTable {
  readonly #xml: string;
  readonly #lists = new Map<List, string[]>();
  readonly #changed = new Set<List>();
  readonly #derived = new Map<string, number>();

  /** Takes the `styleSheet` element. */
  constructor(xml: string) {
    this.#xml = xml;
  }

  /** Returns the index of the changed format. */
  derive(index: number, before: GridStyle, after: GridStyle): number {
    const key = JSON.stringify([index, before, after]);
    if (!this.#derived.has(key)) {
      const format = this.#changeFormat(index, before, after);
      this.#derived.set(key, format === this.#entry('cellXfs', index) ? index : this.#add('cellXfs', format));
    }
    return this.#derived.get(key)!;
  }

  toXml(): string {
    return [...this.#changed].reduce((xml, name) => {
      const entries = this.#list(name);
      const list = withAttributes(findElement(xml, name)?.xml ?? element(name), { count: entries.length });
      return withChild(xml, SECTIONS, name, withContent(list, entries.join('')));
    }, this.#xml);
  }

  #changeFormat(index: number, before: GridStyle, after: GridStyle): string {
    const changed = <T>(aspects: Aspects<T>) => {
      const old = aspects(before);
      const entries = Object.entries(aspects(after)).filter(([name, value]) => value !== old[name]);
      return entries.length > 0 ? Object.fromEntries(entries) : undefined;
    };
    let format = this.#entry('cellXfs', index);
    const current = (list: List, id: string) => this.#entry(list, Number(attributeOf(format, id)));
    const set = (attributes: Record<string, number>) => (format = withAttributes(format, attributes));

    const font = changed(fontChildren);
    if (font) {
      // A cleared size or family falls back to the workbook's, and a theme's font scheme would override a chosen one.
      for (const name of ['sz', 'name']) {
        if (font[name] === '') font[name] = findElement(this.#entry('fonts', 0), name)?.xml ?? '';
      }
      if ('name' in font) font.scheme = '';
      set({ fontId: this.#add('fonts', withChildren(current('fonts', 'fontId'), FONT, font)), applyFont: 1 });
    }
    const color = colored('fgColor', after.bg);
    if (color !== colored('fgColor', before.bg)) {
      const fill = element('fill', {}, element('patternFill', { patternType: color ? 'solid' : 'none' }, color));
      set({ fillId: this.#add('fills', fill), applyFill: 1 });
    }
    if (changed(borderChildren) ?? changed(diagonals)) {
      const border = withChildren(current('borders', 'borderId'), BORDER, changed(borderChildren) ?? {});
      set({ borderId: this.#add('borders', withAttributes(border, diagonals(after))), applyBorder: 1 });
    }
    if (after.n?.pattern !== before.n?.pattern)
      set({ numFmtId: this.#numberFormatId(after.n?.pattern), applyNumberFormat: 1 });
    const alignment = changed(alignmentAttributes);
    if (!alignment) return format;
    set({ applyAlignment: 1 });
    const insert = withAttributes(findElement(contentOf(format), 'alignment')?.xml ?? '<alignment/>', alignment);
    return editChildren(format, { remove: ['alignment'], insert, before: 'all' });
  }

  #numberFormatId(formatCode: string | undefined): number {
    if (!formatCode || formatCode === 'General') return 0;
    const idOf = (xml: string) => Number(attributeOf(xml, 'numFmtId'));
    const known = this.#list('numFmts').find((xml) => attributeOf(xml, 'formatCode') === formatCode);
    if (known) return idOf(known);
    // The formats of conditional rules share the ids.
    const used = [...(this.#xml.match(/<numFmt\s[^<>]*/g) ?? []), ...this.#list('numFmts')].map(
      (xml) => idOf(xml) || 0,
    );
    const numFmtId = Math.max(FIRST_CUSTOM_FORMAT - 1, ...used) + 1;
    this.#add('numFmts', element('numFmt', { numFmtId, formatCode }));
    return numFmtId;
  }

  #list(name: List): string[] {
    if (!this.#lists.has(name)) {
      const entriesOf = (xml: string) => childrenOf(xml).map((child) => child.xml);
      const stored = entriesOf(findElement(this.#xml, name)?.xml ?? '<none/>');
      this.#lists.set(name, stored.length > 0 ? stored : entriesOf(element(name, {}, FIRST_ENTRIES[name])));
    }
    return this.#lists.get(name)!;
  }

  #entry(name: List, index: number): string {
    const entry = this.#list(name)[index] ?? this.#list(name)[0]!;
    // Some programs offer an entry in two forms.
    const fallback = entry.startsWith('<mc:') && findElement(entry, 'mc:Fallback');
    return fallback ? contentOf(fallback.xml).trim() : entry;
  }

  #add(name: List, entry: string): number {
    const list = this.#list(name);
    this.#changed.add(name);
    // A format names an entry of each of these lists, so they must exist.
    for (const needed of ['fonts', 'fills', 'borders'] as const) {
      if (!this.#xml.includes(`<${needed}`)) this.#changed.add(needed);
    }
    return list.includes(entry) ? list.indexOf(entry) : list.push(entry) - 1;
  }
}
