import { useEffect, useRef } from 'react';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { type DockPaneProps, registerModelProvider, unregisterModelProvider } from '../../dock/index.ts';
import { CsvTablePreview } from '../csv/csv-table-preview.tsx';
import { isCsvPath } from '../csv/parse-csv.ts';
import type { WorkbookApi } from '../sheet/spreadsheet-preview.tsx';
import { SpreadsheetPreview } from '../viewers.tsx';
import { DocumentFrame, useTabDocument } from './document-frame.tsx';

/** Shows a workbook or a CSV file. */
export function ExcelPane(props: DockPaneProps) {
  const tab = useTabDocument(props);
  const { tabId, file, path = '' } = tab;
  const isCsv = isCsvPath(path);
  const workbook = useRef<WorkbookApi>(null);

  useEffect(() => {
    if (isCsv || !tabId) return undefined;
    registerModelProvider(tabId, {
      getModel: () => Promise.resolve(workbook.current),
      setCell: (sheetName, address, value) =>
        workbook.current?.setCellValue(sheetName, address, value) === true && 'in-preview',
    });
    return () => unregisterModelProvider(tabId);
  }, [isCsv, tabId]);

  return (
    <DocumentFrame tab={tab} surface="xlsx">
      {isCsv
        ? file?.kind === 'text' && <CsvTablePreview content={file.content} fileName={fileNameFromPath(path)} />
        : file?.kind === 'office' && (
            <SpreadsheetPreview buffer={file.buffer} onWorkbookApi={(api) => (workbook.current = api)} />
          )}
    </DocumentFrame>
  );
}
