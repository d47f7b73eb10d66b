import {
  attributeOf,
  childrenOf,
  contentOf,
  editAll,
  editChildren,
  editFirst,
  element,
  findElement,
  withAttributes,
  withContent,
} from '../../files/xml-text.ts';
import type { BackgroundInfo } from '../snapshot/background.ts';
import { rgb, solidFill, toAngle } from './drawing.ts';

const TRANSITIONS = new Map([
  ['no', ''],
  ['fade', '<p:transition spd="slow"><p:fade/></p:transition>'],
  ['slideX', '<p:transition spd="med"><p:push dir="l"/></p:transition>'],
  ['slideY', '<p:transition spd="med"><p:push dir="u"/></p:transition>'],
]);

const TRANSITION_PARENTS = ['p:transition', 'mc:AlternateContent'];

/** Only the slide's own children count: an equation in a shape is wrapped in alternate content too. */
export function findTransition(slide: string): string | undefined {
  const children = childrenOf(findElement(slide, 'p:sld')?.xml ?? '');
  const candidates = children.filter(({ name }) => TRANSITION_PARENTS.includes(name));
  return candidates.map(({ xml }) => findElement(xml, 'p:transition')?.xml).find(Boolean);
}

/** The transition element also tells when a slide advances by itself, which a new effect doesn't change. */
export function patchSlideTransition(slide: string, mode: string): string | null {
  const transition = TRANSITIONS.get(mode);
  if (transition === undefined) return null;
  return editFirst(slide, 'p:sld', (root) => {
    const old = findTransition(root);
    const timing = { advClick: attributeOf(old, 'advClick'), advTm: attributeOf(old, 'advTm') };
    const rest = editAll(contentOf(root), undefined, ({ name, xml }) =>
      TRANSITION_PARENTS.includes(name) && findElement(xml, 'p:transition') ? '' : xml,
    );
    const isTimed = Object.values(timing).some(Boolean);
    const written = isTimed ? withAttributes(transition || '<p:transition/>', timing) : transition;
    const append = (xml: string) => xml + written;
    const content = editFirst(rest, 'p:clrMapOvr', append) ?? editFirst(rest, 'p:cSld', append);
    return content && withContent(root, content);
  });
}

export function patchSlideBackground(slide: string, background: BackgroundInfo, imageRelId?: string): string | null {
  const fill = backgroundFill(background, imageRelId);
  if (!fill) return null;
  const insert = `<p:bg><p:bgPr>${fill}<a:effectLst/></p:bgPr></p:bg>`;
  return editFirst(slide, 'p:cSld', (common) => editChildren(common, { remove: ['p:bg'], insert, before: 'all' }));
}

function backgroundFill(background: BackgroundInfo, imageRelId: string | undefined): string | undefined {
  const { type, color, gradientColor, gradientRotate } = background;
  if (type === 'solid' && color) return solidFill(color, 'FFFFFF');
  if (type === 'image' && imageRelId) {
    const placement =
      background.imageSize === 'repeat'
        ? '<a:tile tx="0" ty="0" sx="100000" sy="100000" flip="none" algn="tl"/>'
        : '<a:stretch><a:fillRect/></a:stretch>';
    return element('a:blipFill', { dpi: 0, rotWithShape: 1 }, element('a:blip', { 'r:embed': imageRelId }) + placement);
  }
  if (type !== 'gradient' || gradientColor.length < 2) return undefined;
  const stops = [0, 1].map((index) => element('a:gs', { pos: index * 100_000 }, rgb(gradientColor[index]!, 'FFFFFF')));
  const direction =
    background.gradientType === 'radial'
      ? '<a:path path="circle"><a:fillToRect l="50000" t="50000" r="50000" b="50000"/></a:path>'
      : element('a:lin', { ang: toAngle((gradientRotate % 360) + 630) % toAngle(360), scaled: 1 });
  return element('a:gradFill', { rotWithShape: 1 }, element('a:gsLst', {}, stops.join('')) + direction);
}

/** An empty `timing` removes the slide's animations. */
export function replaceSlideTiming(slide: string, timing: string): string | null {
  return editFirst(slide, 'p:sld', (root) =>
    editChildren(root, { remove: ['p:timing'], insert: timing, before: ['p:extLst'] }),
  );
}
