import { type RefObject, useEffect, useState } from 'react';
import type { CellRange } from '#shared/workbook/address';
import { beginSelection, selectedBlock } from './copy-cells.ts';
import styles from './selected-block.module.css';

interface SelectedBlockProps {
  grid: RefObject<HTMLElement | null>;
  /** Where a column or row ends, in pixels from the first cell. They count from 1, and the last one may be infinite. */
  columnEnd(column: number): number;
  rowEnd(row: number): number;
  /** The size of the headers around the cells. */
  headers?: { width: number; height: number };
}

/** Marks the cells that would be copied, in place of the browser's marks. */
export function SelectedBlock({ grid, columnEnd, rowEnd, headers }: SelectedBlockProps) {
  const [block, setBlock] = useState<CellRange>();
  useEffect(() => {
    const read = () => {
      const latest = selectedBlock(grid.current!);
      setBlock((before) => (isSame(before, latest) ? before : latest));
    };
    const element = grid.current!;
    document.addEventListener('selectionchange', read);
    element.addEventListener('mousedown', beginSelection);
    return () => {
      document.removeEventListener('selectionchange', read);
      element.removeEventListener('mousedown', beginSelection);
    };
  }, [grid]);
  const isShown = block !== undefined;
  // Not by a rule about the block's siblings: the browser would style all cells anew whenever a row is drawn.
  useEffect(() => {
    const { classList } = grid.current!;
    classList.toggle(styles.marked!, isShown);
    return () => classList.remove(styles.marked!);
  }, [grid, isShown]);
  if (!block) return null;
  const [left, top] = [columnEnd(Math.max(0, block.left - 1)), rowEnd(Math.max(0, block.top - 1))];
  const style = {
    left: left + (headers?.width ?? 0),
    top: top + (headers?.height ?? 0),
    width: columnEnd(block.right) - left,
    height: rowEnd(block.bottom) - top,
  };
  return <div className={styles.block} style={style} aria-hidden />;
}

function isSame(a: CellRange | undefined, b: CellRange | undefined): boolean {
  return a?.top === b?.top && a?.left === b?.left && a?.bottom === b?.bottom && a?.right === b?.right;
}
