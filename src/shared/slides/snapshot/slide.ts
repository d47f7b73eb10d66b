/*
 * Turns editor slides into plain snapshots whose backgrounds and animations carry signatures, and
 * works out how slides were reordered between two sets of snapshots. snapshotSlides builds the
 * records, and matchSlideOrder later compares a baseline with the current ones. The matching needs
 * one unique key for each slide, and gives a reason instead of an order when it can't have that.
 */
import type { EditorSlide, SlideAnimation } from '../model.ts';
import { normalizeLineBreaks } from '../text.ts';
import { type BackgroundInfo, backgroundInfo } from './background.ts';
import { type ElementSnapshot, snapshotElement } from './element.ts';

export type AnimationSnapshot = Required<Omit<SlideAnimation, 'id'>>;

export interface SlideSnapshot {
  sourceId?: string;
  remark: string;
  background: BackgroundInfo;
  backgroundSignature: string;
  backgroundColor: string;
  turningMode: string;
  animations: AnimationSnapshot[];
  animationsSignature: string;
  elements: ElementSnapshot[];
}

/**
 * Entries without an element or effect are dropped, and unknown values get defaults. The
 * animation's own id is left out, so a new id alone doesn't change the signature.
 */
export function snapshotAnimations(animations: SlideAnimation[] = []): AnimationSnapshot[] {
  return animations
    .filter(({ elId, effect }) => elId && effect)
    .map(({ elId, effect, type, duration, trigger }) => ({
      elId,
      effect,
      type: type === 'out' || type === 'attention' ? type : 'in',
      duration: Number.isFinite(duration) && duration! > 0 ? duration! : 1000,
      trigger: trigger === 'meantime' || trigger === 'auto' ? trigger : 'click',
    }));
}

export function snapshotSlides(slides: readonly EditorSlide[]): SlideSnapshot[] {
  return slides.map(({ sourceId, remark = '', turningMode = '', ...slide }) => {
    const background = backgroundInfo(slide.background);
    const animations = snapshotAnimations(slide.animations);
    return {
      ...(sourceId && { sourceId }),
      remark: normalizeLineBreaks(remark),
      background,
      backgroundSignature: background.signature,
      backgroundColor: background.color,
      turningMode,
      animations,
      animationsSignature: JSON.stringify(animations),
      elements: slide.elements.map(snapshotElement),
    };
  });
}

const hasRepeats = (keys: unknown[]) => new Set(keys).size < keys.length;
/**
 * A slide without elements gets the key '', which matchSlideOrder refuses.
 */
const contentKey = ({ elements }: SlideSnapshot) =>
  elements.map(({ type, sourceId, sourceName, text }) => JSON.stringify([type, sourceId, sourceName, text])).join('');

/** Entry i of `order` is the position in the file of the slide that is now at position i. */
export function matchSlideOrder(
  baseline: SlideSnapshot[],
  current: SlideSnapshot[],
): { ok: true; order: number[] } | { ok: false; reason: string } {
  const refuse = (reason: string) => ({ ok: false, reason }) as const;
  if (baseline.length !== current.length) {
    return refuse(`页数已变化（基线 ${baseline.length} 页，当前 ${current.length} 页）`);
  }
  const all = [...baseline, ...current];
  // Elements without a sourceId drop out here, so only real ids can repeat.
  if (all.some(({ elements }) => hasRepeats(elements.flatMap(({ sourceId }) => sourceId || [])))) {
    return refuse('页内存在重复的 OOXML 映射元素');
  }
  // A single slide without an id, on either side, switches all slides to content keys, since the
  // two kinds of key can't be compared.
  const hasIds = all.every(({ sourceId }) => sourceId);
  const keyOf = hasIds ? ({ sourceId }: SlideSnapshot) => sourceId : contentKey;
  const keys = baseline.map(keyOf);
  if (hasRepeats(keys) || keys.includes('')) {
    return refuse(hasIds ? '原始页存在重复标识' : '原始页内容不唯一，无法识别页重排');
  }
  // With baseline keys A, B, C and current keys C, A, B, the order is [2, 0, 1].
  const order = current.map((slide) => keys.indexOf(keyOf(slide)));
  // -1 marks a slide that the baseline lacks. As both lists are equally long, an order without -1
  // or repeats uses each baseline slide once.
  return order.includes(-1) || hasRepeats(order) ? refuse('页顺序无法匹配原始文件') : { ok: true, order };
}
