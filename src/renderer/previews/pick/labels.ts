import { columnLabel } from '#shared/workbook/address';

const atLeastOne = (number: number) => Math.max(1, Math.floor(number) || 1);

export const a1ColumnLabel = (column: number) => columnLabel(atLeastOne(column));

export function a1CellLabel(row: number, column: number): string {
  return `${a1ColumnLabel(column)}${atLeastOne(row)}`;
}

/** Counts from 1 among the siblings with the same tag. 0 for an element without a parent. */
export function positionAmongSameTag(element: Element): number {
  const siblings = [...(element.parentElement?.children ?? [])];
  return siblings.filter(({ tagName }) => tagName === element.tagName).indexOf(element) + 1;
}

/** The path from `root` down to the element, such as "div[2]>p[1]". */
export function domRefPath(element: Element, root: Element): string {
  const steps: string[] = [];
  for (let at = element; at !== root && at.parentElement; at = at.parentElement) {
    steps.unshift(`${at.tagName.toLowerCase()}[${positionAmongSameTag(at)}]`);
  }
  return steps.join('>');
}

export function collapsedText(element: Element): string {
  return element.textContent.replace(/\s+/g, ' ').trim();
}

export function textLabel(element: Element): string {
  return collapsedText(element).slice(0, 120);
}
