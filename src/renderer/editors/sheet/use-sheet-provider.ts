import { useEffect, useEffectEvent } from 'react';
import { type DockEditResult, registerModelProvider, unregisterModelProvider } from '../../dock/index.ts';
import type { EditorTab } from '../document/index.ts';
import { buildSheetCellRef } from '../references/index.ts';
import { type CellGrid, locateSheetCell, writeSheetCell } from './cell-access.ts';

/** Lets the agent read, rewrite and locate the cells of a tab. */
export function useSheetProvider(tab: EditorTab, grid: CellGrid | undefined, getDocVersion: () => number): void {
  const { tabId, getState, markDirty } = tab;
  const getGrid = useEffectEvent(() => grid);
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
      setCell: (sheetName, a1, value) =>
        setText(buildSheetCellRef(getDocVersion(), sheetName, a1), value).ok && 'in-editor',
      locate(ref) {
        const current = getGrid();
        return current !== undefined && locateSheetCell(current, ref, getDocVersion());
      },
    });
    return () => unregisterModelProvider(tabId);
  }, [tabId, getState, markDirty, getDocVersion]);
}
