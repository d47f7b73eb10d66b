import type { SlideSnapshot } from '../snapshot/slide.ts';
import { compareSlide } from './changes.ts';
import { singleChanges } from './single-changes.ts';

/** The pages by the reason for which one of their changes can't be written. There are none for a change of the whole deck. */
export type MissingChanges = Map<string, Set<number>>;

/** Such as "第 2、3 页：元素已删除". */
export const describeMissing = (missing: MissingChanges): string =>
  Array.from(missing, ([reason, pages]) =>
    pages.size > 0 ? `第 ${[...pages].join('、')} 页：${reason}` : reason,
  ).join('；');

/** Lists what a save has changed in the file, such as "2 处文字改动、1 处备注改动". */
export function describeWritten(before: SlideSnapshot[], after: SlideSnapshot[]): string {
  const counts = new Map<string, number>();
  const add = (kind: string, count = 1) => count > 0 && counts.set(kind, (counts.get(kind) ?? 0) + count);
  for (const slide of after) {
    const old = before.find(({ sourceId }) => sourceId === slide.sourceId)!;
    // Each save can give an added element another id in the file.
    const elements = slide.elements.map((element) => ({ ...element, sourceId: '' }));
    const change = compareSlide(0, old, { ...slide, elements });
    for (const { kind } of singleChanges(change)) if (kind) add(kind);
    add('删除元素', old.elements.length - change.pairs.length);
  }
  if (after.some(({ sourceId }, position) => sourceId !== before[position]!.sourceId)) add('页面顺序改动');
  return Array.from(counts, ([kind, count]) => `${count} 处${kind}`).join('、');
}
