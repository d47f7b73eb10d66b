import { useCallback, useEffect, useRef } from 'react';
import { registerModelProvider, unregisterModelProvider } from '../../dock/index.ts';
import type { WorkbookApi } from '../sheet/spreadsheet-preview.tsx';

/** Lets the agent reach the workbook that a tab previews. Returns the viewer's `onWorkbookApi`. */
export function useWorkbookProvider(tabId: string, isWorkbook: boolean): (api: WorkbookApi) => void {
  const workbook = useRef<WorkbookApi>(undefined);
  useEffect(() => {
    if (!isWorkbook || !tabId) return undefined;
    registerModelProvider(tabId, {
      getModel: async () => workbook.current,
      setCell: (sheetName, a1, value) => workbook.current?.setCellValue(sheetName, a1, value) === true && 'in-preview',
    });
    return () => unregisterModelProvider(tabId);
  }, [isWorkbook, tabId]);
  return useCallback((api) => void (workbook.current = api), []);
}
