import type { AxisSize } from '#shared/workbook/preview-model';

export interface AxisMetrics {
  /** Item i, counted from 1, spans from entry i - 1 to entry i. */
  offsets: Float64Array;
  totalSize: number;
}

const isSize = (size: number) => Number.isFinite(size) && size >= 0;

export function buildAxisMetrics(count: number, defaultSize: number, overrides: readonly AxisSize[]): AxisMetrics {
  if (!Number.isInteger(count) || count < 0) throw new RangeError('Axis count must be a non-negative integer');
  if (!isSize(defaultSize)) throw new RangeError('Default axis size must be non-negative');
  const offsets = new Float64Array(count + 1).fill(defaultSize, 1);
  for (const { index, size } of overrides) {
    if (!Number.isInteger(index) || index < 1 || index > count) {
      throw new RangeError(`Axis override index ${index} is outside the axis`);
    }
    if (!isSize(size)) throw new RangeError(`Axis override size for ${index} must be non-negative`);
    offsets[index] = size;
  }
  for (let index = 1; index <= count; index++) offsets[index]! += offsets[index - 1]!;
  return { offsets, totalSize: offsets[count]! };
}

/** Returns the first item that ends after the offset, or the last item. */
export function axisIndexAtOffset(offsets: ArrayLike<number>, offset: number): number {
  let high = Math.max(0, offsets.length - 1);
  let low = Math.min(1, high);
  while (low < high) {
    const middle = (low + high) >> 1;
    if (offsets[middle]! > Math.max(0, offset)) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** Adds items of the default size until the axis is `size` long, so that a small sheet still fills its pane. */
export function fillAxis({ offsets, totalSize }: AxisMetrics, defaultSize: number, size: number): Float64Array {
  if (totalSize >= size || defaultSize < 1) return offsets;
  const filled = new Float64Array(offsets.length + Math.ceil((size - totalSize) / defaultSize));
  filled.set(offsets);
  for (let index = offsets.length; index < filled.length; index++) filled[index] = filled[index - 1]! + defaultSize;
  return filled;
}

/** Returns the items from `first` to `last` that are not hidden. */
export function shownItems(offsets: ArrayLike<number>, first: number, last: number): number[] {
  const items: number[] = [];
  for (let index = Math.max(1, first); index <= last; index++) {
    if (offsets[index]! > offsets[index - 1]!) items.push(index);
  }
  return items;
}
