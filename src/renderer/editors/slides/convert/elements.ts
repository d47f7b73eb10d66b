/*
 * Flattens the parsed element tree into the editor's list of elements. Groups are opened from the
 * outside in: members are first moved to slide coordinates, still in points, and then converted by
 * the same function. Lengths are scaled only once an element is no group, so the factor is applied
 * once however deep it was nested. Each element gets a common frame, over which the fields for its
 * type are laid. Colours and fonts that the editor keeps as defaults are read from the styles in
 * the rich text.
 */
import type { Shape, TableCell, Text } from 'pptxtojson';
import { normalizeHex } from '#shared/slides/colors';
import type { EditorCell, EditorElement, TextLayout } from '#shared/slides/model';
import { decodeHtmlEntities, htmlToText } from '#shared/slides/text';
import { freshId } from '../model/ids.ts';
import { DEFAULT_FONT } from '../text/layout.ts';
import { convertCssUnits, minFontSizeFromHtml, roundTo } from './css-units.ts';
import type { ParsedElement, ParsedGroup, ParsedImage } from './parsed.ts';

const PLACEMENTS: Record<string, EditorElement['vAlign']> = { mid: 'middle', down: 'bottom' };
/**
 * Matches exactly `line`, or a name that ends in Connector and one digit, such as
 * `bentConnector3`.
 */
const LINE_SHAPE = /^line$|Connector\d$/;

/** Returns "#rrggbb", or undefined for what is no colour. */
export function readColor(color: string | undefined): string | undefined {
  const hex = normalizeHex(color, '');
  return hex ? `#${hex.toLowerCase()}` : undefined;
}

/** A group gives its members, each placed on the slide. */
export function convertElements(elements: ParsedElement[], factor: number, groupId?: string): EditorElement[] {
  // `order` decides what lies on top, and sorting a copy leaves the parsed input alone. `flatMap`
  // puts a group's members where the group stood.
  return elements
    .toSorted((a, b) => a.order - b.order)
    .flatMap((parsed) => {
      if (parsed.type === 'group') {
        const members = parsed.elements.map((member) => outOfGroup(member, parsed));
        // The outermost group's id is passed down, so members of nested groups all share it.
        return convertElements(members, factor, groupId ?? freshId('group'));
      }
      // The `|| 0` turns NaN, and the -0 that rounding can give, into a plain 0.
      const length = (points: number) => roundTo(points * factor, 3) || 0;
      const [left, top, width, height] = [parsed.left, parsed.top, parsed.width, parsed.height].map(length);
      const element: EditorElement = {
        id: freshId('element'),
        type: 'shape',
        sourceId: parsed.id,
        sourceName: parsed.name,
        ...(groupId && { groupId }),
        left: left!,
        top: top!,
        width: width!,
        height,
        rotate: ('rotate' in parsed && parsed.rotate) || 0,
      };
      // The type's fields come last so that they can replace the frame's, as a line does with
      // `height`.
      return { ...element, ...fieldsOf(parsed, element, factor) };
    });
}

/** The member's position counts from the group's corner, before the group is flipped and turned. */
function outOfGroup(member: ParsedElement, group: ParsedGroup): ParsedElement {
  // Positions are taken between centres, because flipping and turning leave the group's centre in
  // place. In a 200 by 100 group at (100, 50), turned by 90, a 40 by 20 member at (0, 0) is (-80,
  // -40) from the centre. Turned, that is (40, -80), so the member's centre is at (240, 20) and
  // its corner at (220, 10).
  const [signX, signY] = [group.isFlipH ? -1 : 1, group.isFlipV ? -1 : 1];
  const x = (member.left + member.width / 2 - group.width / 2) * signX;
  const y = (member.top + member.height / 2 - group.height / 2) * signY;
  const angle = (group.rotate * Math.PI) / 180;
  const placed = {
    ...member,
    left: group.left + group.width / 2 + x * Math.cos(angle) - y * Math.sin(angle) - member.width / 2,
    top: group.top + group.height / 2 + x * Math.sin(angle) + y * Math.cos(angle) - member.height / 2,
    rotate: ('rotate' in member ? member.rotate : 0) * signX * signY + group.rotate,
  };
  // A nested group still has to pass its flips on to its own members. Two flips along the same
  // axis cancel out, hence the `!==`.
  if (placed.type !== 'group') return placed;
  return { ...placed, isFlipH: placed.isFlipH !== group.isFlipH, isFlipV: placed.isFlipV !== group.isFlipV };
}

function fieldsOf(
  parsed: Exclude<ParsedElement, ParsedGroup>,
  { width, height = 0 }: EditorElement,
  factor: number,
): Partial<EditorElement> {
  // The width and height used here come from the finished frame, so they are already in canvas
  // units, while `parsed` is still in points.
  switch (parsed.type) {
    case 'object':
      return { type: parsed.kind };
    case 'image':
      return imageOf(parsed, factor);
    case 'table':
      return { type: 'table', data: parsed.data.map((row) => row.map((cell) => cellOf(cell, factor))) };
    case 'text':
      // A height that followed the layout would count as a change as soon as the slide was shown.
      return {
        type: 'text',
        fill: fillOf(parsed),
        ...layoutOf(parsed, factor),
        vAlign: placeOf(parsed),
        fixedHeight: true,
      };
    case 'shape':
      if (!LINE_SHAPE.test(parsed.shapType)) {
        // A shape keeps its text in a nested object with `align`, whereas a text box has the same
        // layout fields on the element itself, with `vAlign`.
        return { fill: fillOf(parsed), text: { ...layoutOf(parsed, factor), align: placeOf(parsed) } };
      }
      // The explicit undefined is needed to overwrite the height in the frame.
      return {
        type: 'line',
        height: undefined,
        start: [0, 0],
        end: [width, height],
        color: readColor(parsed.borderColor) ?? '#000000',
      };
  }
}

const placeOf = ({ vAlign }: Shape | Text) => PLACEMENTS[vAlign] ?? 'top';

/**
 * A gradient is reduced to its first colour, and a picture fill gives none.
 */
function fillOf({ fill }: Shape | Text): string | undefined {
  if (fill?.type === 'gradient') return readColor(fill.value.colors[0]?.color);
  return fill?.type === 'color' ? readColor(fill.value) : undefined;
}

/** The first value that the rich text gives the property. Blank runs count only if there are no others. */
function firstStyle(html: string, property: string): string | undefined {
  const shown = htmlToText(html) ? html.replace(/<span\b[^<>]*>\s*<\/span>/g, '') : html;
  // Entities are decoded first, since the semicolon of a `&quot;` around a font name would
  // otherwise end the value. A style is found only if it is the tag's first attribute.
  const styles = Array.from(shown.matchAll(/<\w+ style="([^"]*)"/g), ([, style]) => decodeHtmlEntities(style!));
  // The property must follow the start or a semicolon, so `color` isn't found inside
  // `background-color`. Joining with semicolons keeps that true for the first property of each
  // tag.
  return new RegExp(`(?:^|;)\\s*${property}:\\s*([^;]+)`).exec(styles.join(';'))?.[1];
}

/**
 * Takes the first family of the list without quotes: `"Arial", sans-serif` gives `Arial`.
 */
const fontOf = (html: string) => firstStyle(html, 'font-family')?.split(',')[0]!.replaceAll('"', '').trim();

function layoutOf(parsed: Shape | Text, factor: number): TextLayout {
  // Converted before anything is read from it, because `minFontSizeFromHtml` ignores sizes in
  // points.
  const content = convertCssUnits(parsed.content, factor);
  // The fallback is in points, like a parsed inset, and is scaled below in the same way.
  const { l, t, r, b } = parsed.textInset ?? { l: 7.2, t: 3.6, r: 7.2, b: 3.6 };
  return {
    content,
    defaultColor: readColor(firstStyle(content, 'color')) ?? '#000000',
    defaultFontName: fontOf(content) || DEFAULT_FONT,
    fontSize: minFontSizeFromHtml(content),
    textInset: { l: l * factor, t: t * factor, r: r * factor, b: b * factor },
    wordWrap: parsed.wrap,
    paragraphSpace: 0,
  };
}

function imageOf(image: ParsedImage, factor: number): Partial<EditorElement> {
  // `rect` holds the percentage cut from each side, while `range` holds two corners. With `l` 10
  // and `r` 20, the range runs from 10 to 80 across.
  const { l = 0, t = 0, r = 0, b = 0 } = image.rect ?? {};
  const shape = image.geom === 'diamond' ? 'rhombus' : image.geom;
  // Any border that isn't solid is shown as dashed.
  const style = image.borderType === 'solid' ? 'solid' : 'dashed';
  const outline = { style, width: roundTo(image.borderWidth * factor, 2), color: readColor(image.borderColor) };
  // `effects` are spread without the factor, as they are in canvas units already.
  return {
    type: 'image',
    src: image.base64,
    flipH: image.isFlipH,
    flipV: image.isFlipV,
    clip: {
      shape,
      range: [
        [l, t],
        [100 - r, 100 - b],
      ],
    },
    ...(image.borderWidth > 0 && { outline }),
    ...image.effects,
  };
}

/**
 * A cell has one style for all its text, so mixed formatting is reduced to the first value found
 * for each property. The text's own colour goes before the cell's. A span that is missing or zero
 * counts as 1.
 */
function cellOf(cell: TableCell, factor: number): EditorCell {
  const html = convertCssUnits(cell.text, factor);
  // One value can name both lines, so each is looked for separately.
  const lines = firstStyle(html, 'text-decoration-line') ?? '';
  return {
    text: htmlToText(html),
    colspan: Number(cell.colSpan) || 1,
    rowspan: Number(cell.rowSpan) || 1,
    style: {
      color: readColor(firstStyle(html, 'color') ?? cell.fontColor) ?? '#000000',
      fontname: fontOf(html) || DEFAULT_FONT,
      backcolor: readColor(cell.fillColor),
      bold: Boolean(cell.fontBold) || firstStyle(html, 'font-weight') === 'bold',
      em: firstStyle(html, 'font-style') === 'italic',
      underline: lines.includes('underline'),
      strikethrough: lines.includes('line-through'),
      fontsize: firstStyle(html, 'font-size'),
      align: firstStyle(html, 'text-align'),
    },
  };
}
