// The web worker of the sheet editor. It runs one job, and loads only the code for that job.
import type { SheetJobReply, SheetJobRequest, SheetJobs } from '#shared/workbook/grid/protocol';
import { markResults } from '#shared/workbook/package/current-results';

type Jobs = {
  [Name in keyof SheetJobs]: (...args: Parameters<SheetJobs[Name]>) => Promise<ReturnType<SheetJobs[Name]>>;
};

const JOBS: Jobs = {
  async import(...args) {
    const { importXlsxToGridSheets } = await import('./import/import-workbook.ts');
    const { workbook, ...rest } = await importXlsxToGridSheets(...args, (phase) => reply({ phase }));
    return { json: JSON.stringify(workbook), ...rest };
  },
  drawings: async (...args) => (await import('./import/import-workbook.ts')).readDrawings(...args),
  async patch(source, changes, isCurrent) {
    const bytes = await (await import('./patch/patch-workbook.ts')).patchWorkbook(source, changes);
    return isCurrent && bytes !== source ? markResults(bytes) : bytes;
  },
  losses: async (...args) => (await import('./export/losses.ts')).listExportLosses(...args),
  export: async (...args) => (await import('./export/export-workbook.ts')).exportSheetGridToXlsx(...args),
  async preserve(exported, loaded, sheets, copies, isCurrent) {
    const { preserveWorkbookArtifacts } = await import('./export/preserve.ts');
    const bytes = await preserveWorkbookArtifacts(exported, loaded, sheets, copies);
    return isCurrent ? markResults(bytes) : bytes;
  },
};

const reply = (message: SheetJobReply) => postMessage(message);

addEventListener('message', ({ data: { name, args } }: MessageEvent<SheetJobRequest>) => {
  (JOBS[name] as (...values: unknown[]) => Promise<unknown>)(...args)
    .then((result) => reply({ result }))
    .catch((error: Error & { code?: string }) => reply({ error: error.message, code: error.code }));
});
