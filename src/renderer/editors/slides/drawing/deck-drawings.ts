import type { SlideData, SlideHandle } from '@aiden0z/pptx-renderer';
import { editChildren, editFirst, findElement, withContent } from '#shared/files/xml-text';
import { cssColorToHex } from '#shared/slides/colors';
import { CANVAS_WIDTH, type EditorElement, type EditorSlide } from '#shared/slides/model';
import { EMU_PER_POINT } from '#shared/slides/patch/drawing';
import { createNewImageShapeXml } from '#shared/slides/patch/new-shapes';
import { parseImageDataUrl } from '#shared/slides/patch/package';
import { patchPictureImageStyle } from '#shared/slides/patch/picture';
import { shapeIdOf } from '#shared/slides/patch/shape';
import { findTransition, patchSlideBackground } from '#shared/slides/patch/slide';
import { patchSlideXml } from '#shared/slides/patch/slide-shapes';
import { hasOnlyMediaTiming, readSlideAnimations } from '#shared/slides/patch/timing';
import { shapePatchOf } from '#shared/slides/save/changes';
import { backgroundInfo } from '#shared/slides/snapshot/background';
import { snapshotElement } from '#shared/slides/snapshot/element';
import { diffImageStyle, normalizeImageStyle } from '#shared/slides/snapshot/image-style';
import { type Navigate, drawSlide, type openPptxModel } from '../../../previews/slides/document/pptx-document.ts';
import { numberLists } from '../../../previews/slides/document/text-flow.ts';
import { textRectangle } from '../../../previews/slides/document/text-rectangles.ts';
import { type LooseShape, readSlideShapes } from '../load/slide-shapes.ts';
import { heightOf } from '../model/elements.ts';

type Source = Awaited<ReturnType<typeof openPptxModel>>;

interface SourceSlide {
  data: SlideData;
  xml: string;
  loaded: EditorSlide;
  /** Read when the slide is first drawn. */
  parts?: { shapes: Map<string, LooseShape>; empty: string };
}

interface DrawOptions {
  /** Where the slide is now, for its page number. */
  slideIndex?: number;
  onNavigate?: Navigate;
}

/** Where an element came from. It outlives its editor, so that a copy can be drawn in another one. */
export interface Origin {
  /** As it was loaded. */
  element: EditorElement;
  /** As the file has it now. The next save patches this state, so edits are drawn from it too. */
  saved: EditorElement;
  afterSave(written: EditorElement): Origin;
  /** Whether the shape has a place for text. */
  holdsText(): boolean;
  hasPageNumber(): boolean;
  /** Whether the picture is an SVG. The one that the file has beside it, for old programs, may be empty. */
  isVector(): boolean;
  draw(current: EditorElement, options: DrawOptions & { hidesText: boolean }): SlideHandle | undefined;
}

const EMU_PER_PIXEL = 9525;
const ADDED_PICTURE = 'added-picture';
const themeText = (color: string) =>
  `<a:r><a:rPr><a:solidFill><a:schemeClr val="${color}"/></a:solidFill></a:rPr><a:t>-</a:t></a:r>`;
const THEME_TEXTS = `<p:sp><p:nvSpPr><p:cNvPr id="2" name=""/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr><p:spPr/><p:txBody><a:bodyPr/><a:p>${themeText('tx1')}${themeText('bg1')}</a:p></p:txBody></p:sp>`;
const NO_BACKGROUND = '<p:bg><p:bgPr><a:noFill/></p:bgPr></p:bg>';

/**
 * Draws each element on its own with the preview's renderer. Edits go through the same patchers as in a save, so the
 * user sees what the file will hold. Drawings are in the renderer's pixels; `scale` converts them to canvas units.
 */
export class DeckDrawings {
  readonly scale: number;
  readonly pointsPerUnit: number;
  /** By element id. */
  readonly origins = new Map<string, Origin>();
  readonly #source: Source;
  readonly #slides = new Map<string | undefined, SourceSlide>();
  readonly #slideCx: number;

  constructor(source: Source, slides: EditorSlide[], paths: string[]) {
    this.#source = source;
    this.scale = CANVAS_WIDTH / source.model.width;
    this.#slideCx = source.model.width * EMU_PER_PIXEL;
    this.pointsPerUnit = this.#slideCx / CANVAS_WIDTH / EMU_PER_POINT;
    for (const [index, loaded] of slides.entries()) {
      const data = source.model.slides.find(({ slidePath }) => slidePath === paths[index]);
      if (!data) throw new Error(`${paths[index]} can't be drawn`);
      const slide = { data, xml: data.sourceXml ?? '', loaded };
      this.#slides.set(loaded.sourceId, slide);
      for (const element of loaded.elements) this.origins.set(element.id, this.#originOf(slide, element));
    }
  }

  /** Whether another program animated the slide, in ways that the editor can neither show nor keep. */
  hasForeignAnimations({ sourceId }: Pick<EditorSlide, 'sourceId'>): boolean {
    return readSlideAnimations(this.#slides.get(sourceId)?.xml ?? '') === null;
  }

  /** Whether a slide show here leaves out animations. Videos and sounds can be played in it. */
  losesAnimations(slide: Pick<EditorSlide, 'sourceId'>): boolean {
    return this.hasForeignAnimations(slide) && !hasOnlyMediaTiming(this.#slides.get(slide.sourceId)!.xml);
  }

  /** Whether a slide show skips the slide. */
  isHidden({ sourceId }: EditorSlide): boolean {
    return this.#slides.get(sourceId)?.data.hidden === true;
  }

  /** Whether the slide was loaded with a transition, which may be one that the editor can't offer. */
  hasTransition({ sourceId }: EditorSlide): boolean {
    return findTransition(this.#slides.get(sourceId)?.xml ?? '') !== undefined;
  }

  /** A save can change a notes page, but not add one. */
  hasNotesPage({ sourceId }: EditorSlide): boolean {
    const rels = this.#slides.get(sourceId)?.data.rels.values() ?? [];
    return Array.from(rels).some(({ type }) => type.endsWith('/notesSlide'));
  }

  /** The background, with the shapes of the layout and the master. */
  drawBackdrop(
    { sourceId, background }: Pick<EditorSlide, 'sourceId' | 'background'>,
    { slideIndex, onNavigate }: DrawOptions = {},
  ): SlideHandle {
    const slide = this.#slides.get(sourceId) ?? this.#slides.get('slide-1')!;
    const { empty } = partsOf(slide);
    const info = backgroundInfo(background);
    const isChanged = info.signature !== backgroundInfo(slide.loaded.background).signature;
    const xml = (isChanged && patchSlideBackground(empty, info, ADDED_PICTURE)) || empty;
    const { model, data } = this.#read(slide, xml, { slideIndex, picture: isChanged ? info.image : undefined });
    return drawSlide(this.#source.renderer, model, data, onNavigate);
  }

  /** The theme's colour for text, or on a background that would hide it, the theme's other one. */
  textColorOn(shown: EditorSlide): string {
    const slide = this.#slides.get(shown.sourceId) ?? this.#slides.get('slide-1')!;
    const element: EditorElement = { id: '', type: 'text', left: 0, top: 0, width: 100, height: 50, rotate: 0 };
    const drawing = this.#drawShape(slide, { xml: THEME_TEXTS, flipH: false, flipV: false }, element, {});
    const runs = Array.from(drawing?.element.querySelectorAll<HTMLElement>('span') ?? []);
    const [text = '333333', other = text] = runs.flatMap(({ style }) => style.color && cssColorToHex(style.color));
    // Of a gradient, this is the first colour.
    const { backgroundImage, backgroundColor } = this.drawBackdrop(shown).element.style;
    const [behind] = /rgba?\(.*?\)/.exec(backgroundImage + backgroundColor) ?? [];
    const distance = (one: string) => Math.abs(brightnessOf(one) - brightnessOf(cssColorToHex(behind)));
    return `#${behind && distance(other) > distance(text) ? other : text}`;
  }

  drawAddedPicture(picture: EditorElement): SlideHandle | undefined {
    const plain = createNewImageShapeXml(snapshotElement(picture), '2', ADDED_PICTURE, this.#slideCx);
    const style = diffImageStyle(normalizeImageStyle({}), normalizeImageStyle(picture));
    const shape = { xml: patchPictureImageStyle(plain, style, this.#slideCx) ?? plain, flipH: false, flipV: false };
    return this.#drawShape(this.#slides.get('slide-1')!, shape, picture, { picture: picture.src });
  }

  #originOf(slide: SourceSlide, element: EditorElement): Origin {
    const shapeOf = () => partsOf(slide).shapes.get(element.sourceId ?? '');
    const originAt = (saved: EditorElement, savedShape: () => LooseShape | undefined): Origin => {
      const edited = (current: EditorElement) => {
        const shape = savedShape();
        return shape && { ...shape, xml: withEdits(shape.xml, saved, current, this.#slideCx) };
      };
      return {
        element,
        saved,
        holdsText: () => Boolean(findElement(shapeOf()?.xml ?? '', 'p:txBody')),
        hasPageNumber: () => /<a:fld\b[^<>]*\stype="slidenum"/i.test(shapeOf()?.xml ?? ''),
        isVector: () => /:svgBlip\b/.test(shapeOf()?.xml ?? ''),
        draw: (current, options) => {
          const shape = edited(current);
          return shape && this.#drawShape(slide, shape, current, options);
        },
        afterSave(written) {
          const shape = edited(written);
          return originAt(written, () => shape);
        },
      };
    };
    return originAt(element, shapeOf);
  }

  /** Draws the shape upright at the corner, since its wrapper places and turns it. */
  #drawShape(
    slide: SourceSlide,
    shape: LooseShape,
    element: EditorElement,
    { hidesText, onNavigate, ...options }: DrawOptions & { hidesText?: boolean; picture?: string },
  ) {
    const xml = editFirst(partsOf(slide).empty, 'p:cSld', (common) =>
      withContent(common, `${NO_BACKGROUND}<p:spTree>${numberLists(shape.xml)}</p:spTree>`),
    );
    const { model, data } = this.#read(slide, xml ?? '', options);
    const [node] = data.nodes;
    if (!node) return undefined;
    const size = { w: element.width / this.scale, h: heightOf(element) / this.scale };
    const placed = {
      ...node,
      position: { x: 0, y: 0 },
      size,
      rotation: 0,
      flipH: node.flipH !== shape.flipH,
      flipV: node.flipV !== shape.flipV,
      ...(hidesText && { textBody: undefined }),
      // The element may have another size than the shape in the file.
      ...(node.nodeType === 'shape' && {
        textBoxBounds: textRectangle(node.presetGeometry ?? '', size.w, size.h, node.adjustments),
      }),
    };
    const alone = { ...data, nodes: [placed], showMasterSp: false };
    const handle = drawSlide(this.#source.renderer, model, alone, onNavigate);
    handle.element.style.cssText = 'position: absolute';
    if (node.nodeType === 'table') {
      const indexes = node.rows.flatMap(({ cells }, row) =>
        cells.flatMap(({ hMerge, vMerge }, col) => (hMerge || vMerge ? [] : `${row}_${col}`)),
      );
      for (const [at, cell] of handle.element.querySelectorAll('td').entries()) {
        cell.className = 'cell';
        cell.dataset.cellIndex = indexes[at];
      }
    }
    return handle;
  }

  /** `picture` is the address of one that the file doesn't have yet. */
  #read(slide: SourceSlide, sourceXml: string, options: { slideIndex?: number; picture?: string }) {
    const { index } = slide.data;
    const { slideIndex = index, picture } = options;
    let { model } = this.#source;
    // The renderer counts from here to the slide's place in the file, which links to other slides need unchanged.
    model = { ...model, firstSlideNum: (model.firstSlideNum ?? 1) + slideIndex - index };
    const data = { ...slide.data, sourceXml, nodes: [], nodesMaterialized: false } as SlideData;
    data.placeholderInheritanceResolved = false;
    const image = picture && parseImageDataUrl(picture);
    if (image) {
      const name = `media/${ADDED_PICTURE}.${image.extension}`;
      data.rels = new Map(data.rels).set(ADDED_PICTURE, { type: 'image', target: `../${name}` });
      model = { ...model, media: new Map(model.media).set(`ppt/${name}`, image.bytes) };
    }
    this.#source.renderer.materializeSlideNodes(model, data);
    return { model, data };
  }
}

function partsOf(slide: SourceSlide) {
  slide.parts ??= {
    shapes: readSlideShapes(slide.xml),
    empty:
      editFirst(slide.xml, 'p:sld', (root) =>
        editFirst(editChildren(root, { remove: ['p:timing'] }), 'p:spTree', (tree) => withContent(tree, '')),
      ) ?? '',
  };
  return slide.parts;
}

function withEdits(shape: string, saved: EditorElement, current: EditorElement, slideCx: number): string {
  if (saved === current) return shape;
  const [before, after] = [snapshotElement(saved), snapshotElement(current)];
  const patch = { ...shapePatchOf({ before, after }), geometry: undefined };
  if (!findElement(shape, 'p:txBody')) patch.text = undefined;
  return patchSlideXml(shape, new Map([[shapeIdOf(shape), patch]]), slideCx) ?? shape;
}

/** From 0 for black to 255 for white, as the eye sees it. */
function brightnessOf(hex: string): number {
  const [red = 0, green = 0, blue = 0] = Array.from(hex.matchAll(/../g), ([channel]) => Number.parseInt(channel, 16));
  return 0.299 * red + 0.587 * green + 0.114 * blue;
}
