import { type OfficeArchive, readArchiveText } from '#shared/files/office-archive';
import { type CellRange, MAX_COLUMNS, MAX_ROWS } from '#shared/workbook/address';
import { CELLS, rangeOfCells } from '#shared/workbook/calculation/linked-cells';
import { findDatesOfToday } from '#shared/workbook/dates';
import { toCellReferences } from '#shared/workbook/grid/table-references';
import type { Workbook, WorkbookCell } from '#shared/workbook/model';
import { formulasOf } from '#shared/workbook/package/load-workbook';

/** Returns the ids of the sheets with results for the day on which the file was saved, such as the days left until a date. */
export function findOutdatedSheets(archive: OfficeArchive, workbook: Workbook): Set<number> {
  const savedAt = /<dcterms:modified[^<>]*>([^<]+)/.exec(readArchiveText(archive, 'docProps/core.xml') ?? '')?.[1];
  if (new Date(savedAt ?? NaN).toDateString() === new Date().toDateString()) return new Set();
  const stored = findFormulasOfToday(workbook).filter(({ value }) => value !== undefined);
  const names = new Set(stored.map(({ sheetName }) => sheetName));
  return new Set(workbook.worksheets.filter(({ name }) => names.has(name)).map(({ id }) => id));
}

/** Two sheets that read each other row by row would need as many passes as they have rows. */
const MAX_PASSES = 50;

/** Finds the formulas that depend on today's date. Often, the date stands in one cell, which others read. */
function findFormulasOfToday({ worksheets, names, tables }: Workbook): WorkbookCell[] {
  const isDate = findDatesOfToday(names);
  const formulas = formulasOf(worksheets);
  const found = formulas.filter(({ formula }) => isDate(formula!));
  // The notice of their only sheet is certain already.
  if (found.length === 0 || worksheets.length === 1) return found;

  const places = new Places();
  for (const cell of found) places.add(cell);
  const order = worksheets.map(({ name }) => name.toLowerCase());
  const named = new Map<string, Area[]>();
  // Twice, since a name can stand before one that it reads.
  for (const { name, formula, scope = '' } of [...names, ...names])
    named.set(name.toLowerCase(), readAreas(formula, scope, order, named));
  let others = formulas.flatMap((cell) => {
    const areas = readAreas(toCellReferences(cell.formula!, tables, cell), cell.sheetName, order, named);
    return areas.length > 0 && !isDate(cell.formula!) ? [{ cell, areas }] : [];
  });
  for (let count = 0, pass = 0; count < found.length && pass < MAX_PASSES; pass += 1) {
    count = found.length;
    others = others.filter(({ cell, areas }) => {
      if (!areas.some((area) => places.isIn(area))) return true;
      places.add(cell);
      found.push(cell);
      return false;
    });
    // Formulas can also stand before those that they read.
    others.reverse();
  }
  return found;
}

interface Area {
  /** In lower case. */
  sheetNames: string[];
  range: CellRange;
}

const WHOLE_SHEET: CellRange = { top: 1, left: 1, bottom: MAX_ROWS, right: MAX_COLUMNS };

/** Cells with or without their sheet or sheets (`一月:三月!B2`), and the whole number after them, or a name. */
const REFERENCE = new RegExp(
  String.raw`"[^"]*"|(?<![\p{L}\p{M}\d_.$!:\]])(?:(?:'((?:[^']|'')+)'|([\p{L}\p{M}\d_.]+(?::[\p{L}\p{M}\d_.]+)?))!)?(${CELLS})(?![\p{L}\d_.(!])(?:,(\d+)(?=[,)]))?|[\p{L}_][\p{L}\p{M}\d_.]*`,
  'gu',
);

function readAreas(formula: string, ownSheet: string, order: string[], named: ReadonlyMap<string, Area[]>): Area[] {
  // INDIRECT can read any cell, and OFFSET any of the same sheet. `ROW(INDIRECT("1:9"))` only counts.
  if (/(?<!\bROW\()\bINDIRECT\(/i.test(formula)) return [{ sheetNames: order, range: WHOLE_SHEET }];
  const areas = Array.from(formula.matchAll(REFERENCE)).flatMap(([token, quoted, plain, cells, column]) => {
    const range = cells && rangeOfCells(cells);
    if (!range) return named.get(token.toLowerCase()) ?? [];
    // `VLOOKUP(A1,员工!A:K,3,0)` returns a value of the third column only.
    if (column && cells.includes(':') && /VLOOKUP\(/i.test(formula))
      range.left = range.right = range.left + Number(column) - 1;
    const sheetName = (quoted?.replaceAll("''", "'") ?? plain ?? ownSheet).toLowerCase();
    if (!sheetName.includes(':')) return { sheetNames: [sheetName], range };
    const [first, last] = sheetName.split(':').map((end) => order.indexOf(end));
    return { sheetNames: order.slice(first, last! + 1), range };
  });
  return /\bOFFSET\(/i.test(formula) ? areas.map((area) => ({ ...area, range: WHOLE_SHEET })) : areas;
}

/** Cells by sheet, column and row. */
class Places {
  private readonly sheets = new Map<string, Map<number, Set<number>>>();

  add({ sheetName, row, column }: WorkbookCell): void {
    const key = sheetName.toLowerCase();
    const columns = this.sheets.get(key) ?? new Map<number, Set<number>>();
    this.sheets.set(key, columns.set(column, (columns.get(column) ?? new Set()).add(row)));
  }

  /** Whether one of them is in the area. */
  isIn({ sheetNames, range: { top, left, bottom, right } }: Area): boolean {
    for (const name of sheetNames) {
      for (const [column, rows] of this.sheets.get(name) ?? []) {
        if (column < left || column > right) continue;
        if (rows.has(top)) return true;
        if (bottom > top) for (const row of rows) if (row > top && row <= bottom) return true;
      }
    }
    return false;
  }
}
