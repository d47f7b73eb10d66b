import type { Element, Fill, Slide } from 'pptxtojson';
import { EditableArchive } from '#shared/files/editable-archive';
import { fileTypeOf } from '#shared/files/preview-kinds';
import { attributeOf, childrenOf, findElement, findElements } from '#shared/files/xml-text';
import type { EditorElement } from '#shared/slides/model';
import { DEFAULT_SLIDE_CX } from '#shared/slides/patch/drawing';
import { listSlideEntries, readSlideSizeEmu } from '#shared/slides/patch/package';
import { findTransition } from '#shared/slides/patch/slide';
import { readSlideAnimations } from '#shared/slides/patch/timing';
import { encodeBase64 } from '../../../previews/preview-bytes.ts';
import type { ParsedElement, ParsedPresentation } from '../convert/parsed.ts';
import { cleanParserHtml } from '../text/rich-text.ts';
import { STAND_IN, simplifyForParser } from './parser-copy.ts';
import { readPictureEffects } from './picture-effects.ts';
import { type LooseShape, readSlideShapes } from './slide-shapes.ts';

/** Returns the parsed slides, and the path of each one's part. Check the archive's limits first. */
export async function parsePresentation(buffer: ArrayBuffer): Promise<ParsedPresentation & { paths: string[] }> {
  const { parse } = await import('pptxtojson');
  const file = new EditableArchive(new Uint8Array(buffer));
  const archive = new EditableArchive(new Uint8Array(buffer));
  const paths = listSlideEntries(archive).map(({ path }) => path);
  if (paths.length === 0) return { slides: [], paths };
  const slideCx = readSlideSizeEmu(archive)?.cx ?? DEFAULT_SLIDE_CX;
  simplifyForParser(archive, paths);
  // The parser only names the pictures. It would take half a minute to read those of a deck with photos.
  for (const name of archive.names) if (!/\.(?:xml|rels)$/i.test(name)) archive.remove(name);
  const pictures = new Map<string, string>();
  const pictureAt = (path: string) => pictures.get(path) ?? pictures.set(path, dataUrlOf(file, path)).get(path)!;
  const { size, slides } = await parse(archive.toBytes(0).buffer, {
    imageMode: 'none',
    videoMode: 'none',
    audioMode: 'none',
    singleLineSpacingFactor: 1.2,
  });
  return {
    size,
    paths,
    slides: slides.map(({ elements, fill, note, transition }, index) => {
      const xml = archive.read(paths[index]!)!;
      const shapes = readSlideShapes(xml);
      return {
        elements: elements.flatMap((element) => repairElement(element, { shapes, slideCx, pictureAt })),
        fill: withCssAngle(
          fill?.type === 'image' ? { ...fill, value: { ...fill.value, base64: pictureAt(fill.value.ref) } } : fill,
        ),
        note,
        transition: withNewerEffect(transition, xml),
        animations: readSlideAnimations(xml) ?? undefined,
      };
    }),
  };
}

/** The parser doesn't know the namespaces of newer effects, such as "morph", and reports none. */
function withNewerEffect(transition: Slide['transition'], slideXml: string): Slide['transition'] {
  if (transition?.type !== 'none') return transition;
  const effect = childrenOf(findTransition(slideXml) ?? '').find(({ name }) => !['p:sndAc', 'p:extLst'].includes(name));
  return effect ? { ...transition, type: effect.name.replace(/^.*:/, '') } : transition;
}

/** The file measures a gradient's angle from the right, and the editor and its save from the top. */
function withCssAngle(fill: Fill): Fill {
  if (fill?.type !== 'gradient' || fill.value.path === 'circle') return fill;
  return { ...fill, value: { ...fill.value, rot: ((fill.value.rot || 0) + 90) % 360 } };
}

function dataUrlOf(file: EditableArchive, path: string): string {
  const bytes = file.readBytes(path);
  return bytes ? `data:${fileTypeOf(path).mime ?? ''};base64,${encodeBase64(bytes.slice().buffer)}` : '';
}

interface SlideContext {
  shapes: Map<string, LooseShape>;
  slideCx: number;
  pictureAt(path: string): string;
}

function repairElement(element: Element, context: SlideContext): ParsedElement[] {
  const { shapes, slideCx, pictureAt } = context;
  const xml = shapes.get(element.id)?.xml ?? '';
  const name = attributeOf(findElement(xml, 'p:cNvPr')?.xml, 'name');
  switch (element.type) {
    case 'group':
      return [{ ...element, elements: element.elements.flatMap((member) => repairElement(member, context)) }];
    case 'image':
      return [{ ...element, name, base64: pictureAt(element.ref), effects: readPictureEffects(xml, slideCx) }];
    case 'table': {
      const rows = Array.from(findElements(xml, 'a:tr'), (row) => [...findElements(row.xml, 'a:tc')]);
      const data = element.data.map((row, at) =>
        row.map((cell, col) => ({
          ...cell,
          text: cleanParserHtml(cell.text),
          // The parser reports the bold type of the table's style even where the text switches it off.
          fontBold: cell.fontBold && !isSetPlain(rows[at]?.[col]?.xml ?? ''),
        })),
      );
      // Scripts often leave a frame that is smaller than the table.
      const [width, height] = [element.colWidths, element.rowHeights].map((sizes) =>
        sizes.reduce((sum, size) => sum + size, 0),
      );
      return [{ ...element, name, data, width: width || element.width, height: height || element.height }];
    }
    case 'shape':
    case 'text':
      if (element.name?.startsWith(STAND_IN)) {
        return [{ ...element, name, type: 'object', kind: element.name.slice(1) as EditorElement['type'] }];
      }
      return [{ ...element, name: name ?? '', content: cleanParserHtml(element.content, element.autoFit?.fontScale) }];
    default:
      return [];
  }
}

const isSetPlain = (cell: string) => ['0', 'false'].includes(attributeOf(findElement(cell, 'a:rPr')?.xml, 'b') ?? '');
