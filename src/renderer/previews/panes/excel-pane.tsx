import { fileNameFromPath } from '#shared/files/preview-paths';
import type { DockPaneProps } from '../../dock/index.ts';
import { CsvTablePreview } from '../csv/csv-table-preview.tsx';
import { isCsvPath } from '../csv/parse-csv.ts';
import { SpreadsheetPreview } from '../viewers.tsx';
import { DocumentFrame, useTabDocument } from './document-frame.tsx';
import { useWorkbookProvider } from './use-workbook-provider.ts';

/** Shows a workbook or a CSV file. */
export function ExcelPane(props: DockPaneProps) {
  const tab = useTabDocument(props);
  const { tabId, file, path = '' } = tab;
  const isCsv = isCsvPath(path);
  const onWorkbookApi = useWorkbookProvider(tabId, !isCsv);

  return (
    <DocumentFrame tab={tab} surface="xlsx">
      {isCsv
        ? file?.kind === 'text' && <CsvTablePreview content={file.content} fileName={fileNameFromPath(path)} />
        : file?.kind === 'office' && <SpreadsheetPreview buffer={file.buffer} onWorkbookApi={onWorkbookApi} />}
    </DocumentFrame>
  );
}
