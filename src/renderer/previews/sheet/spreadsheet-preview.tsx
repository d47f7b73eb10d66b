/*
 * Shows the spreadsheet in a buffer, or a message while it is loading, too large or unreadable.
 * The outcome of parsing goes into state, which drives rendering, and a parsed workbook also into
 * a ref, from which edits start. Once a workbook is on view, the parent receives an object that
 * can change cell text. A change replaces the workbook in the ref first and then in state.
 */
import { useEffect, useRef, useState } from 'react';
import { MAX_SPREADSHEET_PREVIEW_BYTES, SPREADSHEET_TOO_LARGE } from '#shared/files/preview-kinds';
import type { PreviewWorkbook } from '#shared/workbook/preview-model';
import { PreviewMessage } from '../preview-message.tsx';
import { type ParseOutcome, parseInWorker } from './parse-in-worker.ts';
import { setCellValueInWorkbook } from './set-cell-value.ts';
import { WorkbookViewer } from './workbook-viewer.tsx';
import styles from './workbook-viewer.module.css';

export interface WorkbookApi {
  /** Changes the text shown in a cell, not the file. Returns false for an unknown sheet or an invalid address. */
  setCellValue(sheetName: string, address: string, text: string): boolean;
}

interface Props {
  buffer: ArrayBuffer;
  onWorkbookApi?: (api: WorkbookApi) => void;
}

const MESSAGES = {
  loading: '加载中…',
  'too-large': SPREADSHEET_TOO_LARGE,
  'resource-limit': '表格结构超出预览限制',
  error: '表格无法预览',
};
const HINTS: Partial<Record<keyof typeof MESSAGES, string>> = {
  'resource-limit': '请用其他应用打开',
  error: '文件可能已损坏或已加密',
};

export function SpreadsheetPreview({ buffer, onWorkbookApi }: Props) {
  const [parsed, setParsed] = useState<{ buffer: ArrayBuffer; outcome: ParseOutcome }>();
  // Two writes in a row must both start from the latest workbook, even before the first is rendered.
  const latest = useRef<{ buffer: ArrayBuffer; workbook: PreviewWorkbook }>(undefined);
  const isTooLarge = buffer.byteLength > MAX_SPREADSHEET_PREVIEW_BYTES;
  // A changed file replaces the former workbook only once it has been read.
  const isShown = parsed && (parsed.buffer === buffer || typeof parsed.outcome !== 'string');
  // The size check comes first, so a file that is too large hides even a former workbook still
  // held in state.
  const shown = isTooLarge ? 'too-large' : isShown ? parsed.outcome : 'loading';

  useEffect(() => {
    if (isTooLarge) return undefined;
    const run = new AbortController();
    parseInWorker(buffer, run.signal, (outcome) => {
      if (typeof outcome !== 'string') latest.current = { buffer, workbook: outcome };
      setParsed({ buffer, outcome });
    });
    return () => {
      run.abort();
      // While a changed file is being read, the former workbook stays on view, but `setCellValue`
      // finds nothing here and returns false. A late write thus can't put the old content back
      // over the new outcome.
      latest.current = undefined;
    };
  }, [buffer, isTooLarge]);

  useEffect(() => {
    if (typeof shown === 'string') return;
    // This happens again after each successful write, because the new workbook changes `shown`.
    // Objects handed out earlier keep working, since they read the ref at the time of the call.
    onWorkbookApi?.({
      setCellValue(sheetName, address, text) {
        const { current } = latest;
        if (!current) return false;
        const workbook = setCellValueInWorkbook(current.workbook, sheetName, address, text);
        if (workbook === current.workbook) return false;
        current.workbook = workbook;
        setParsed({ buffer: current.buffer, outcome: workbook });
        return true;
      },
    });
  }, [shown, onWorkbookApi]);

  return (
    <div className={`zarn-office-preview ${styles.preview}`}>
      {typeof shown === 'string' ? (
        <PreviewMessage danger={shown !== 'loading'} hint={HINTS[shown]}>
          {MESSAGES[shown]}
        </PreviewMessage>
      ) : (
        <WorkbookViewer workbook={shown} />
      )}
    </div>
  );
}
