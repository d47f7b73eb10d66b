import type { ElementSnapshot } from '../snapshot/element.ts';
import type { AnimationSnapshot, SlideSnapshot } from '../snapshot/slide.ts';
import type { SlideChange } from './changes.ts';

/** One change of a slide that can be written without the others. */
export interface SingleChange {
  /** What the user knows it as. Absent if it needs no mention. */
  kind?: string;
  apply(written: SlideSnapshot): SlideSnapshot;
}

/** Fields that change together. Of those that hold records, another field has the signature. */
interface Fields<T> {
  kind?: string;
  keys: (keyof T)[];
}

const ELEMENT_FIELDS: Fields<ElementSnapshot>[] = [
  { kind: '文字改动', keys: ['text', 'tableText', 'tableCells'] },
  // They change with every text, but can be written only if the user formatted nothing.
  { keys: ['paragraphs', 'contentStyleSignature'] },
  { kind: '文字颜色改动', keys: ['defaultColor'] },
  { kind: '字体改动', keys: ['defaultFontName'] },
  { kind: '线条颜色改动', keys: ['lineColor'] },
  { kind: '填充改动', keys: ['fill'] },
  { kind: '表格样式改动', keys: ['tableStyles', 'tableStyleSignature'] },
  { kind: '图片样式改动', keys: ['imageStyle', 'imageStyleSignature'] },
  { kind: '位置和大小改动', keys: ['left', 'top', 'width', 'height', 'rotate'] },
];

const SLIDE_FIELDS: Fields<SlideSnapshot>[] = [
  { kind: '备注改动', keys: ['remark'] },
  { kind: '切换效果改动', keys: ['turningMode'] },
  { kind: '背景改动', keys: ['background', 'backgroundSignature', 'backgroundColor'] },
  { kind: '动画改动', keys: ['animations', 'animationsSignature'] },
];

const differs = <T>({ keys }: Fields<T>, before: T, after: T) =>
  keys.some((key) => typeof after[key] !== 'object' && before[key] !== after[key]);

const withFields = <T extends object>({ keys }: Fields<T>, written: T, after: T): T =>
  keys.reduce((result, key) => ({ ...result, [key]: after[key] }), written);

/** Removed elements and those that changed places are left out, since nothing can write that. */
export function singleChanges({ before, after, pairs, added }: SlideChange): SingleChange[] {
  const edited = pairs.flatMap((pair) => {
    const at = before.elements.indexOf(pair.before);
    const changed = ELEMENT_FIELDS.filter((fields) => differs(fields, pair.before, pair.after));
    return changed.map((fields): SingleChange => {
      const apply = ({ elements, ...written }: SlideSnapshot) => ({
        ...written,
        elements: elements.with(at, withFields(fields, elements[at]!, pair.after)),
      });
      return { kind: fields.kind, apply };
    });
  });
  const inserted = added.map((element): SingleChange => {
    const above = after.elements.slice(after.elements.indexOf(element) + 1).map(({ slideEditorId }) => slideEditorId);
    // It must not end up below an element whose removal can't be written.
    const apply = ({ elements, ...written }: SlideSnapshot) => {
      const at = elements.findIndex(({ slideEditorId }) => above.includes(slideEditorId));
      return { ...written, elements: elements.toSpliced(at < 0 ? elements.length : at, 0, element) };
    };
    return { kind: '新增元素', apply };
  });
  const kept = withKeptAnimations({ before, after, pairs });
  const ofSlide = SLIDE_FIELDS.filter((fields) => differs(fields, before, kept)).map((fields): SingleChange => ({
    kind: fields.kind,
    apply: (written) => withFields(fields, written, kept),
  }));
  return [...edited, ...inserted, ...ofSlide];
}

/** An element that stays in the file because its removal can't be written keeps its animations too. */
function withKeptAnimations({ before, after, pairs }: Pick<SlideChange, 'before' | 'after' | 'pairs'>): SlideSnapshot {
  const isRemoved = ({ elId }: AnimationSnapshot) =>
    before.elements.some((element) => element.slideEditorId === elId && !pairs.some((pair) => pair.before === element));
  const [removed, others] = [before.animations.filter(isRemoved), before.animations.filter((one) => !isRemoved(one))];
  const isSame = JSON.stringify(others) === after.animationsSignature;
  const animations = isSame ? before.animations : [...after.animations, ...removed];
  return { ...after, animations, animationsSignature: JSON.stringify(animations) };
}
