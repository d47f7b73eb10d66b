/*
 * Turns edits of elements that the file already has into a flat list of operations, each addressed
 * by slide index and source id. Pairing and geometry follow the same rules as for writing the
 * package. If the slides can't be matched or were reordered, the result is a reason instead of a
 * list.
 */
import type { EditorSlide, PptEditOperation } from '../model.ts';
import { diffTableTexts } from '../snapshot/table-styles.ts';
import type { SurgicalBaseline } from './baseline.ts';
import { type ElementPair, changedGeometry, compareSlides, hasTextChange, isReordered } from './changes.ts';

/** Lists the changes that the local office application can make. The others are left out. */
export function collectPptComOperations(
  baseline: SurgicalBaseline,
  slides: readonly EditorSlide[],
): { ok: true; operations: PptEditOperation[] } | { ok: false; reason: string } {
  const compared = compareSlides(baseline.slides, slides);
  if (!compared.ok) return compared;
  if (isReordered(compared.changes)) return { ok: false, reason: '页顺序已变化' };
  const operations = compared.changes.flatMap(({ index, pairs }) => pairs.flatMap((pair) => operationsOf(pair, index)));
  return { ok: true, operations };
}

function operationsOf(pair: ElementPair, slideIndex: number): PptEditOperation[] {
  const { before, after } = pair;
  // Without a source id the operation would have no target.
  if (!before.sourceId) return [];
  const target = { slideIndex, sourceId: before.sourceId };
  const operations: PptEditOperation[] = [];
  const geometry = changedGeometry(pair);
  if (hasTextChange(pair)) operations.push({ ...target, kind: 'text', text: after.text });
  if (geometry) operations.push({ ...target, kind: 'geometry', ...geometry });
  if (before.fill !== after.fill) operations.push({ ...target, kind: 'fill', fill: after.fill });
  // Rows and columns count from zero in the diff and from one in the operation, so cell 0, 2
  // becomes 1, 3. A table that can't be compared yields no cell operations.
  for (const { row, col, text } of diffTableTexts(before.tableCells, after.tableCells) ?? []) {
    operations.push({ ...target, kind: 'table-cell', row: row + 1, col: col + 1, text });
  }
  return operations;
}
