/*
 * Registers a tab's grid as a model that can be read and written through cell references. Each
 * call fetches the grid of the moment, and the references carry the document version, which the
 * cell functions receive along with them. The registration lasts as long as the effect.
 */
import { useEffect, useEffectEvent } from 'react';
import { withTimeout } from '#shared/lib/async';
import { type DockEditResult, registerModelProvider, unregisterModelProvider } from '../../dock/index.ts';
import type { EditorTab } from '../document/index.ts';
import { buildSheetCellRef } from '../references/index.ts';
import { type CellGrid, locateSheetCell, readSheetCell, writeSheetCell } from './cell-access.ts';

/** How long a reply waits for the results of formulas. */
const MAX_CALCULATION_MS = 5000;

/** Lets the agent read, rewrite and locate the cells of a tab. */
export function useSheetProvider(
  tab: EditorTab,
  grid: CellGrid | undefined,
  hasUnsavedShifts: () => boolean,
  getDocVersion: () => number,
): void {
  const { tabId, getState, markDirty } = tab;
  // Read at call time, so a reload that swaps the grid needs no new registration.
  const getGrid = useEffectEvent(() => grid);
  const isShifted = useEffectEvent(hasUnsavedShifts);
  useEffect(() => {
    function setText(ref: string, text: string, expected?: string): DockEditResult {
      const current = getGrid();
      if (!current) return { ok: false, code: 'UNSUPPORTED', message: '表格引擎未就绪' };
      const result = writeSheetCell(current, ref, text, expected, getDocVersion());
      if (result.ok) markDirty();
      return result;
    }
    registerModelProvider(tabId, {
      getModel: () => Promise.resolve(getGrid()),
      getState() {
        const { status, dirty, conflict } = getState();
        return { status, dirty, conflict };
      },
      setText,
      // Waits for pending formulas first, so that a read right after a write gets new results, but
      // for no more than five seconds. Without a grid it resolves to undefined.
      async getText(ref) {
        const current = getGrid();
        await withTimeout(current?.settle() ?? Promise.resolve(), MAX_CALCULATION_MS, () => undefined);
        return current && readSheetCell(current, ref, getDocVersion());
      },
      setCell(sheetName, a1, value) {
        // The agent knows the addresses of the file.
        if (isShifted())
          return { ok: false, code: 'STALE_REF', message: '用户插入、删除或移动了行列。请用户先保存，再重新读取文件' };
        // The address is turned into a reference of the current version, and no expected text is
        // passed along.
        const ref = buildSheetCellRef(getDocVersion(), sheetName, a1);
        const result = setText(ref, value);
        if (result.ok) return { ref };
        const names = getGrid()?.sheetNames().join('、');
        // Only a failed lookup lists the existing sheets, so that the caller can correct the name.
        return result.code === 'NOT_FOUND' ? { ...result, message: `${result.message}，现有 ${names}` } : result;
      },
      locate(ref) {
        const current = getGrid();
        return current !== undefined && locateSheetCell(current, ref, getDocVersion());
      },
    });
    return () => unregisterModelProvider(tabId);
  }, [tabId, getState, markDirty, getDocVersion]);
}
