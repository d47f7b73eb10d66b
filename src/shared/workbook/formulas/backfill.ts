// Turns the formulas of an editor grid's sheet records into plain values.
import { type WorkbookCell, findCell, findWorksheet } from '../model.ts';
import { openWorkbookArchive } from '../package/archive.ts';
import { loadWorkbook } from '../package/load-workbook.ts';
import { isExcelErrorCode } from './error-codes.ts';
import { type FormulaEvaluator, createFormulaEvaluator } from './evaluator.ts';

export interface GridCell {
  /** The raw value, display text, formula and cell type (number format and type letter). */
  v?: string | number | boolean | null;
  m?: string | number;
  f?: string;
  ct?: { fa?: string; t?: string };
}

/** Holds its cells as a sparse list or as a matrix. Rows and columns count from 0. */
export interface GridSheet {
  name: string;
  celldata?: { r: number; c: number; v: GridCell | null }[];
  data?: (GridCell | null)[][];
}

interface Backfill {
  counts: Record<'backfilled' | 'missed' | 'sawFormula' | 'downgraded' | 'repaired', number>;
  diagnostics: string[];
  evaluator(): FormulaEvaluator;
}

/** Changes the records in place. If the workbook can't be loaded, they keep their formulas. */
export async function resolveFormulasToValues(buffer: ArrayBuffer, gridSheets: GridSheet[]): Promise<void> {
  const load = async () => loadWorkbook(openWorkbookArchive(new Uint8Array(buffer)));
  const workbook = await load().catch((error: unknown) => {
    console.warn('[sheet-editor] 公式导入：加载工作簿失败', error);
  });
  if (!workbook) return;
  const names = (sheets: { name: string }[]) => sheets.map(({ name }) => name);
  console.debug('[sheet-editor] 公式导入：工作表', names(workbook.worksheets), names(gridSheets));

  let evaluator: FormulaEvaluator | undefined;
  const run: Backfill = {
    counts: { backfilled: 0, missed: 0, sawFormula: 0, downgraded: 0, repaired: 0 },
    diagnostics: ((globalThis as Record<string, unknown>)['__backfillDebug'] ??= []) as string[],
    evaluator: () => (evaluator ??= createFormulaEvaluator(workbook)),
  };
  for (const gridSheet of gridSheets) {
    const sheet = findWorksheet(workbook, gridSheet.name);
    if (!sheet) continue;
    const entries = gridSheet.celldata ?? gridSheet.data?.flatMap((row, r) => row.map((v, c) => ({ r, c, v })));
    for (const { r, c, v: cell } of entries ?? []) {
      if (typeof cell?.f !== 'string' || !cell.f.trim()) continue;
      run.counts.sawFormula++;
      resolveGridCell(run, cell, findCell(sheet, r + 1, c + 1), `${gridSheet.name}!R${r + 1}C${c + 1}`);
      delete cell.f;
    }
  }

  const { backfilled, repaired, downgraded, missed } = run.counts;
  run.diagnostics.push(['RESULT', ...Object.entries(run.counts).map((entry) => entry.join('='))].join(' '));
  console.info(
    `[sheet-editor] 公式导入：回填 ${backfilled} 格（其中修复错误码缓存 ${repaired} 格），降级为值 ${downgraded} 格，未得值 ${missed} 格`,
  );
}

function resolveGridCell(run: Backfill, cell: GridCell, source: WorkbookCell | undefined, place: string): void {
  const { counts, diagnostics } = run;
  const stored = cell.v;
  const wasError = isExcelErrorCode(stored);
  if (stored !== undefined && stored !== null && stored !== '' && !wasError) {
    counts.downgraded++;
    // A result that the file stores as text stays text, or "0042" and long ids would lose digits.
    if (typeof source?.value === 'string') cell.v = source.value;
    else if (typeof stored === 'string' && stored.trim() && Number.isFinite(Number(stored))) {
      applyResolvedValue(cell, Number(stored));
      diagnostics.push(`${place} 规范化缓存 v=${Number(stored)}`);
    }
    return;
  }

  const result = source && evaluate(run, source, cell.f);
  if (result === undefined || result === null) {
    counts.missed++;
    const hasText = cell.m !== undefined && cell.m !== '';
    if (!source || (!wasError && !hasText)) return;
    counts.downgraded++;
    if (!wasError) cell.v = cell.m;
    return;
  }
  applyResolvedValue(cell, result);
  counts.backfilled++;
  counts.downgraded++;
  if (!wasError) return;
  counts.repaired++;
  diagnostics.push(`${place} 错误码缓存修复 ${stored}→${result}`);
}

function evaluate(run: Backfill, source: WorkbookCell, formula: string | undefined) {
  try {
    return run.evaluator().evaluateCell(source, formula);
  } catch (error) {
    console.warn('[sheet-editor] 公式导入：求值异常', formula, error);
    return undefined;
  }
}

export function applyResolvedValue(cell: GridCell, value: number | string | boolean): void {
  cell.v = value;
  cell.m = typeof value === 'boolean' ? String(value).toUpperCase() : String(value);
  cell.ct = { fa: 'General', t: typeof value === 'number' ? 'n' : typeof value === 'boolean' ? 'b' : 'g' };
}
