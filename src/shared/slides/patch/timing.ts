import { attributeOf, element, findElement, findElements } from '../../files/xml-text.ts';
import type { AnimationSnapshot } from '../snapshot/slide.ts';

/** An animation of the shape with the id `sourceId`. */
export type ShapeAnimation = Omit<AnimationSnapshot, 'elId'> & { sourceId: string };

/** Writes the common part of a behaviour. `property` names what it changes. */
type Behaviour = (property?: string) => string;

interface Effect {
  label: string;
  type: AnimationSnapshot['type'];
  /** The numbers under which presentation programs list the effect. */
  preset: [id: number, subtype: number];
  write(behaviour: Behaviour): string;
}

const filter = (transition: 'in' | 'out', name: string) => (behaviour: Behaviour) =>
  element('p:animEffect', { transition, filter: name }, behaviour());

const move = (property: string, from: string, to: string) => (behaviour: Behaviour) => {
  const value = (tm: number, val: string) => element('p:tav', { tm }, `<p:val>${element('p:strVal', { val })}</p:val>`);
  const values = element('p:tavLst', {}, value(0, from) + value(100_000, to));
  return element('p:anim', { calcmode: 'lin', valueType: 'num' }, behaviour(property) + values);
};

/** The effects that can be saved, by the editor's name for them. */
export const ANIMATION_EFFECTS: Record<string, Effect> = {
  fadeIn: { label: '淡入', type: 'in', preset: [10, 0], write: filter('in', 'fade') },
  wipeIn: { label: '擦除进入', type: 'in', preset: [22, 8], write: filter('in', 'wipe(left)') },
  slideInUp: { label: '从底部飞入', type: 'in', preset: [2, 4], write: move('ppt_y', '1+#ppt_h/2', '#ppt_y') },
  slideInLeft: { label: '从左侧飞入', type: 'in', preset: [2, 8], write: move('ppt_x', '0-#ppt_w/2', '#ppt_x') },
  fadeOut: { label: '淡出', type: 'out', preset: [10, 0], write: filter('out', 'fade') },
  wipeOut: { label: '擦除退出', type: 'out', preset: [22, 8], write: filter('out', 'wipe(left)') },
  slideOutDown: { label: '向底部飞出', type: 'out', preset: [2, 4], write: move('ppt_y', 'ppt_y', '1+ppt_h/2') },
  spin: {
    label: '旋转',
    type: 'attention',
    preset: [8, 0],
    write: (behaviour) => element('p:animRot', { by: 21_600_000 }, behaviour('r')),
  },
  grow: {
    label: '放大',
    type: 'attention',
    preset: [6, 0],
    write: (behaviour) => element('p:animScale', {}, `${behaviour()}<p:by x="150000" y="150000"/>`),
  },
};

const CLASSES = { in: 'entr', out: 'exit', attention: 'emph' };
const NODE_TYPES = { click: 'clickEffect', meantime: 'withEffect', auto: 'afterEffect' };
/** Stands for a time node's id until the nodes are numbered in document order. */
const ID = '#id';

const startsAt = (delay: number | string, more = '') => element('p:stCondLst', {}, element('p:cond', { delay }) + more);
const parallel = (attributes: Record<string, string | number>, start: string, children: string[]) =>
  `<p:par>${element('p:cTn', { id: ID, ...attributes }, start + element('p:childTnLst', {}, children.join('')))}</p:par>`;

/** Splits the list before each item that `begins` a group. */
function groupBy<T>(items: T[], begins: (item: T) => boolean): T[][] {
  const groups: T[][] = [];
  for (const item of items) {
    if (groups.length === 0 || begins(item)) groups.push([item]);
    else groups.at(-1)!.push(item);
  }
  return groups;
}

function effectXml({ sourceId, effect, trigger, ...animation }: ShapeAnimation): string {
  const { type, preset, write } = ANIMATION_EFFECTS[effect]!;
  const duration = Math.ceil(animation.duration);
  const common = (node: string, property?: string) => {
    const target = `<p:tgtEl>${element('p:spTgt', { spid: sourceId })}</p:tgtEl>`;
    const changed = property ? `<p:attrNameLst><p:attrName>${property}</p:attrName></p:attrNameLst>` : '';
    return element('p:cBhvr', {}, node + target + changed);
  };
  const setVisibility = (val: string, delay: number) => {
    const node = element('p:cTn', { id: ID, dur: 1, fill: 'hold' }, startsAt(delay));
    return `<p:set>${common(node, 'style.visibility')}<p:to>${element('p:strVal', { val })}</p:to></p:set>`;
  };
  const attributes = { presetID: preset[0], presetClass: CLASSES[type], presetSubtype: preset[1] };
  return parallel({ ...attributes, fill: 'hold', nodeType: NODE_TYPES[trigger] }, startsAt(0), [
    type === 'in' ? setVisibility('visible', 0) : '',
    write((property) => common(element('p:cTn', { id: ID, dur: duration, fill: 'hold' }), property)),
    type === 'out' ? setVisibility('hidden', duration - 1) : '',
  ]);
}

/** Returns the empty text for no animations, and null if an effect is unknown. */
export function buildTimingXml(animations: ShapeAnimation[]): string | null {
  if (animations.length === 0) return '';
  if (!animations.every(({ effect }) => Object.hasOwn(ANIMATION_EFFECTS, effect))) return null;
  const clicks = groupBy(animations, ({ trigger }) => trigger === 'click').map((click) => {
    let delay = 0;
    const steps = groupBy(click, ({ trigger }) => trigger !== 'meantime').map((step) => {
      const xml = parallel({ fill: 'hold' }, startsAt(delay), step.map(effectXml));
      delay += Math.max(...step.map(({ duration }) => Math.ceil(duration)));
      return xml;
    });
    const withSlide = click[0]!.trigger === 'click' ? '' : '<p:cond evt="onBegin" delay="0"><p:tn val="2"/></p:cond>';
    return parallel({ fill: 'hold' }, startsAt('indefinite', withSlide), steps);
  });
  const on = (list: string, evt: string) =>
    element(list, {}, element('p:cond', { evt, delay: 0 }, '<p:tgtEl><p:sldTgt/></p:tgtEl>'));
  const main = element(
    'p:cTn',
    { id: ID, dur: 'indefinite', nodeType: 'mainSeq' },
    element('p:childTnLst', {}, clicks.join('')),
  );
  const steering = on('p:prevCondLst', 'onPrev') + on('p:nextCondLst', 'onNext');
  const sequence = element('p:seq', { concurrent: 1, nextAc: 'seek' }, main + steering);
  const root = parallel({ dur: 'indefinite', restart: 'never', nodeType: 'tmRoot' }, '', [sequence]);
  let lastId = 0;
  return `<p:timing><p:tnLst>${root}</p:tnLst></p:timing>`.replaceAll(`"${ID}"`, () => `"${(lastId += 1)}"`);
}

/**
 * Returns a slide's animations if writing them again gives the same timing. Otherwise another program made them, and
 * the result is null: replacing its timing would lose what the editor can't show.
 */
export function readSlideAnimations(slide: string): ShapeAnimation[] | null {
  const timing = findElement(slide, 'p:timing')?.xml ?? '';
  if (!findElement(timing, ['p:spTgt', 'p:sndTgt', 'p:inkTgt'])) return [];
  const animations = timing
    .split(/(?=<p:cTn id="\d+" presetID=)/)
    .slice(1)
    .flatMap((node) => {
      const [id, subtype] = ['presetID', 'presetSubtype'].map((name) => Number(attributeOf(node, name)));
      const [effect, known] =
        Object.entries(ANIMATION_EFFECTS).find(
          ([, { type, preset }]) =>
            CLASSES[type] === attributeOf(node, 'presetClass') && preset[0] === id && preset[1] === subtype,
        ) ?? [];
      const triggers = Object.keys(NODE_TYPES) as ShapeAnimation['trigger'][];
      const trigger = triggers.find((each) => NODE_TYPES[each] === attributeOf(node, 'nodeType'));
      const [target] = findElements(node, 'p:spTgt');
      const duration = Number(/<p:cTn id="\d+" dur="(\d+)" fill="hold"\/>/.exec(node)?.[1]);
      if (!effect || !known || !trigger) return [];
      return { sourceId: attributeOf(target?.xml, 'spid') ?? '', effect, type: known.type, duration, trigger };
    });
  return buildTimingXml(animations) === timing ? animations : null;
}

/** Whether the slide's timing, which every video and sound has, contains no other animation. */
export function hasOnlyMediaTiming(slide: string): boolean {
  const timing = findElement(slide, 'p:timing')?.xml ?? '';
  return timing.includes('<p:cMediaNode') && !/ presetClass="(?!mediacall")/.test(timing);
}
