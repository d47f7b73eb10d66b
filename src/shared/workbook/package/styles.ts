import type { Alignment, Border, FillPattern, Font } from 'exceljs';
import { type XmlAttributes, type XmlElement, isXmlFalse, isXmlTrue, parseXmlTree } from '../../files/xml-stream.ts';
import type { CellColor, CellStyle, Workbook } from '../model.ts';
import { builtInNumberFormat } from '../number-format.ts';

export interface CellFormat {
  style: CellStyle;
  numberFormat: string | undefined;
}

export interface WorkbookStyles {
  /** By the number that cells, rows and columns refer to. */
  formats: CellFormat[];
  /** By the number that conditional formats refer to. */
  ruleStyles: CellStyle[];
  defaultFont: Workbook['defaultFont'];
}

/** The first format is the workbook's default. */
export const DEFAULT_FORMAT: CellFormat = { style: {}, numberFormat: undefined };

export function readStyles(xml: string | undefined): WorkbookStyles {
  const root = parseXmlTree(xml || '<styleSheet/>');
  const entriesOf = (list: string) => childOf(root, list)?.children.map(withoutAlternative) ?? [];
  const fonts = entriesOf('fonts').map(readFont);
  const fills = entriesOf('fills').map(readFill);
  const borders = entriesOf('borders').map(readBorder);
  const numberFormats = new Map(
    entriesOf('numFmts').map(({ attributes }) => [Number(attributes.numFmtId), attributes.formatCode]),
  );
  const formats = entriesOf('cellXfs').map((format): CellFormat => {
    const { fontId, fillId, borderId, numFmtId } = format.attributes;
    const style: CellStyle = {
      font: fonts[Number(fontId)],
      fill: fills[Number(fillId)],
      border: borders[Number(borderId)],
      alignment: readAlignment(childOf(format, 'alignment')),
    };
    const id = Number(numFmtId ?? 0);
    return { style, numberFormat: numberFormats.get(id) ?? (id ? builtInNumberFormat(id) : undefined) };
  });
  const ruleStyles = entriesOf('dxfs').map((rule) => ({
    font: readFont(childOf(rule, 'font')),
    fill: readFill(childOf(rule, 'fill')),
    border: readBorder(childOf(rule, 'border')),
    alignment: readAlignment(childOf(rule, 'alignment')),
  }));
  return {
    formats: [DEFAULT_FORMAT, ...formats.slice(1)],
    ruleStyles,
    defaultFont: { name: fonts[0]?.name, size: fonts[0]?.size },
  };
}

const childOf = (element: XmlElement | undefined, name: string) =>
  element?.children.find((child) => child.name === name);

/** Some programs offer an entry in two forms. The last one is for readers that don't know the first. */
function withoutAlternative(entry: XmlElement): XmlElement {
  const fallback = entry.name === 'AlternateContent' ? entry.children.at(-1)?.children[0] : undefined;
  return fallback ?? entry;
}

const optionalNumber = (text: string | undefined) => (text ? Number(text) : undefined);

/** Returns undefined for a missing and for an automatic colour. */
export function readColor({ rgb, theme, indexed, tint }: XmlAttributes = {}): CellColor | undefined {
  if (!rgb && !theme && !indexed) return undefined;
  return { argb: rgb, theme: optionalNumber(theme), indexed: optionalNumber(indexed), tint: optionalNumber(tint) };
}

function readFont(font: XmlElement | undefined): CellStyle['font'] {
  if (!font) return undefined;
  const property = (name: string) => childOf(font, name)?.attributes;
  const isOn = (name: string) => property(name) !== undefined && !isXmlFalse(property(name)?.val);
  const underline = property('u');
  return {
    name: property('name')?.val,
    size: optionalNumber(property('sz')?.val),
    bold: isOn('b'),
    italic: isOn('i'),
    strike: isOn('strike'),
    underline: underline && ((underline.val ?? 'single') as Font['underline']),
    vertAlign: property('vertAlign')?.val as Font['vertAlign'],
    color: readColor(property('color')),
  };
}

function readFill(fill: XmlElement | undefined): CellStyle['fill'] {
  const pattern = childOf(fill, 'patternFill');
  if (pattern) {
    return {
      type: 'pattern',
      pattern: pattern.attributes.patternType as FillPattern['pattern'],
      fgColor: readColor(childOf(pattern, 'fgColor')?.attributes),
      bgColor: readColor(childOf(pattern, 'bgColor')?.attributes),
    };
  }
  const gradient = childOf(fill, 'gradientFill');
  if (!gradient) return undefined;
  const { type, degree, left, top } = gradient.attributes;
  const stops = gradient.children.map((stop) => ({
    position: Number(stop.attributes.position),
    color: readColor(childOf(stop, 'color')?.attributes) ?? {},
  }));
  if (type !== 'path') return { type: 'gradient', gradient: 'angle', degree: Number(degree ?? 0), stops };
  return { type: 'gradient', gradient: 'path', center: { left: Number(left ?? 0), top: Number(top ?? 0) }, stops };
}

function readBorder(border: XmlElement | undefined): CellStyle['border'] {
  if (!border) return undefined;
  const side = (name: string) => {
    const line = childOf(border, name);
    const style = line?.attributes.style as Border['style'] | undefined;
    return style && { style, color: readColor(childOf(line, 'color')?.attributes) };
  };
  const { diagonalUp, diagonalDown } = border.attributes;
  return {
    left: side('left'),
    right: side('right'),
    top: side('top'),
    bottom: side('bottom'),
    diagonal: { ...side('diagonal'), up: isXmlTrue(diagonalUp), down: isXmlTrue(diagonalDown) },
  };
}

function readAlignment(alignment: XmlElement | undefined): CellStyle['alignment'] {
  if (!alignment) return undefined;
  const { horizontal, vertical, wrapText, shrinkToFit, indent, textRotation, readingOrder } = alignment.attributes;
  const angle = optionalNumber(textRotation);
  return {
    horizontal: horizontal === 'general' ? undefined : (horizontal as Alignment['horizontal']),
    vertical: vertical === 'center' ? 'middle' : (vertical as Alignment['vertical']),
    wrapText: isXmlTrue(wrapText),
    shrinkToFit: isXmlTrue(shrinkToFit),
    indent: optionalNumber(indent),
    // The file counts 1 to 90 upwards and 91 to 180 downwards.
    textRotation: angle === 255 ? 'vertical' : angle && angle > 90 ? 90 - angle : angle,
    readingOrder: readingOrder === '2' ? 'rtl' : undefined,
  };
}
