import { AstTreeBuilder, LexerTreeBuilder, SetRangeValuesMutation } from '@univerjs/preset-sheets-core';
import { LITERAL } from '#shared/workbook/formulas/shift-formula';
import type { GridCell } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

type Parts = Pick<GridParts, 'api' | 'services' | 'workbook'>;

const CELL = String.raw`\$?[A-Z]{1,3}\$?\d+`;
const NAME = String.raw`[\p{L}_][\p{L}\d_.]*`;
/** `一月:三月!B2` or `'1 月:3 月'!B2:B9`. */
const SHEET_RANGE = new RegExp(
  String.raw`(?:'((?:[^':]|'')+:(?:[^':]|'')+)'|(?<![\p{L}\d_.$])(${NAME}:${NAME}))!(${CELL}(?::${CELL})?)|${LITERAL}`,
  'gu',
);

const quote = (name: string) => `'${name.replaceAll("'", "''")}'`;
const isSame = (name: string, other: string) => name.toLowerCase() === other.toLowerCase();

/** Replaces the references that name the same cells of several neighbouring sheets. */
function replaceSheetRanges(formula: string, replace: (sheets: string[], cells: string) => string | undefined): string {
  return formula.replace(SHEET_RANGE, (token, quoted?: string, plain = quoted, cells = '') => {
    const sheets = plain?.replaceAll("''", "'").split(':');
    return (sheets && replace(sheets, cells)) ?? token;
  });
}

/**
 * The grid can't compute `SUM(一月:三月!B2)`. It computes a formula that names each of the sheets instead, and the cell
 * keeps its own.
 */
export function computeSheetRanges(parts: Parts): void {
  const { api, services, workbook } = parts;
  const lexer = services.get(LexerTreeBuilder);
  const build = lexer.treeBuilder.bind(lexer);
  const withEachSheet = (formula: string) =>
    replaceSheetRanges(formula, (ends, cells) => {
      const names = workbook.getSheets().map((sheet) => sheet.getSheetName());
      const [first, last] = ends.map((end) => names.findIndex((name) => isSame(name, end))).toSorted((a, b) => a - b);
      if (first! < 0) return undefined;
      return Array.from(names.slice(first, last! + 1), (name) => `${quote(name)}!${cells}`).join();
    });
  lexer.treeBuilder = (formula, ...more) => build(formula.includes('!') ? withEachSheet(formula) : formula, ...more);
  const { cacheService } = services.get(AstTreeBuilder);
  for (const event of [api.Event.SheetCreated, api.Event.SheetDeleted, api.Event.SheetMoved]) {
    api.addEvent(event, () => cacheService.clearCompiled());
  }
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== 'sheet.mutation.set-worksheet-name') return;
    const { subUnitId, name } = params as { subUnitId: string; name: string };
    const before = workbook.getSheetBySheetId(subUnitId)?.getSheetName();
    if (before !== undefined) queueMicrotask(() => renameInSheetRanges(parts, before, name));
  });
}

function renameInSheetRanges({ api, workbook }: Parts, before: string, after: string): void {
  for (const sheet of workbook.getWorkbook().getSheets()) {
    const cellValue: Record<number, Record<number, GridCell>> = {};
    sheet.getCellMatrix().forValue((row, column, cell) => {
      if (!cell?.f?.includes(':')) return;
      const f = replaceSheetRanges(cell.f, (ends, cells) => {
        if (!ends.some((end) => isSame(end, before))) return undefined;
        return `${quote(ends.map((end) => (isSame(end, before) ? after : end)).join(':'))}!${cells}`;
      });
      if (f !== cell.f) (cellValue[row] ??= {})[column] = { f };
    });
    if (Object.keys(cellValue).length === 0) continue;
    const params = { unitId: workbook.getId(), subUnitId: sheet.getSheetId(), cellValue };
    api.syncExecuteCommand(SetRangeValuesMutation.id, params, { onlyLocal: true });
  }
}
