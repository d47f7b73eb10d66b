import {
  IActiveDirtyManagerService,
  IDefinedNamesService,
  LexerTreeBuilder,
  RemoveSheetCommand,
  RemoveSheetMutation,
  SetDefinedNameMutation,
  SetRangeValuesMutation,
  SetWorksheetNameMutation,
  SheetInterceptorService,
  type ISequenceNode,
  deserializeRangeWithSheet,
  needsQuoting,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import type { IUnitRange } from '@univerjs/presets';
import { SHEET_NAME } from '#shared/workbook/calculation/known-errors';
import { LITERAL } from '#shared/workbook/formulas/shift-formula';
import type { GridParts } from './create-grid.ts';

type Parts = Pick<GridParts, 'api' | 'services' | 'workbook'>;

const CELL = String.raw`\$?[A-Z]{1,3}\$?\d+`;
const CELLS = String.raw`${CELL}(?::${CELL})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+`;
const NAME = String.raw`[\p{L}\p{M}\d_.]+`;
/** `一月:三月!B2` or `'1 月:3 月'!B2:B9`, but not the end of `一月!B2:一月!B9`. */
const SHEET_RANGE = new RegExp(
  String.raw`(?:'((?:[^':]|'')+:(?:[^':]|'')+)'|(?<![\p{L}\p{M}\d_.$!])(${NAME}:${NAME}))!(${CELLS})|${LITERAL}`,
  'giu',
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

const PLAIN_NAME = /^[\p{L}_][\p{L}\p{M}\d_.]*$/u;
const isPlain = (name: string) => PLAIN_NAME.test(name) && !needsQuoting(name.toUpperCase());

/** LibreOffice can't read the names in quotes, so they get them only where they must. */
const referenceTo = (names: string[], cells: string) =>
  `${names.every(isPlain) ? names.join(':') : quote(names.join(':'))}!${cells}`;

/** Its text can name a sheet that gets this name only later. The result of `INDIRECT("[预算.xlsx]一月!B2")` stays. */
const INDIRECT = /\bINDIRECT\((?![\w(\s]*"(?:'[^'([]*)?\[)/i;
/** What can change the cells or sheets that such a reference means, but not its text. */
const SHIFT = /^sheet\.mutation\.(?:(?:insert|remove|move)-(?:row|col|sheet)|set-worksheet-order)/;

/** Changes the first and last sheets of the references to several sheets. */
const changeEnds = (formula: string, change: (end: string, other: string) => string) =>
  replaceSheetRanges(formula, ([first = '', last = ''], cells) => {
    const ends = [change(first, last), change(last, first)];
    if (ends[0] === first && ends[1] === last) return undefined;
    return referenceTo(Array.from(new Set(ends)), cells);
  });

/** The grid computes `SUM(一月:三月!B2)`, but doesn't follow what happens to the sheets. */
export function followSheetRanges(parts: Parts): void {
  const { api, services, workbook } = parts;
  const lexer = services.get(LexerTreeBuilder);
  const move = lexer.moveFormulaRefOffset.bind(lexer);
  // A copied formula would get quotes.
  lexer.moveFormulaRefOffset = (...args) => replaceSheetRanges(move(...args), referenceTo);
  recomputeAfterShifts(parts);
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== SetWorksheetNameMutation.id) return;
    const { subUnitId, name } = params as { subUnitId: string; name: string };
    const before = workbook.getSheetBySheetId(subUnitId)?.getSheetName();
    if (before === undefined) return;
    const rename = (formula: string) =>
      changeEnds(formula, (end) => (isSame(end, before) ? name : end)).replace(
        SHEET_NAME,
        (token, quoted?: string, sheet = quoted?.replaceAll("''", "'")) =>
          sheet !== undefined && isSame(sheet, before) ? referenceTo([name], '') : token,
      );
    // By then, the grid has changed the references to cells. Names such as `一月!合计` are left.
    queueMicrotask(() => {
      for (const change of changeFormulas(parts, rename).redos)
        api.syncExecuteCommand(change.id, change.params, { onlyLocal: true });
    });
  });
  // Without its first or last sheet, the reference ends at the next one.
  services.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      if (id !== RemoveSheetCommand.id) return { redos: [], undos: [] };
      const { subUnitId } = params as { subUnitId: string };
      const names = workbook.getSheets().map((sheet) => sheet.getSheetName());
      const indexOf = (end: string) => names.findIndex((name) => isSame(name, end));
      const removed = workbook.getSheetBySheetId(subUnitId)!.getSheetName();
      const neighbour = (end: string, other: string) =>
        isSame(end, removed) ? names[indexOf(end) + Math.sign(indexOf(other) - indexOf(end))]! : end;
      const isRemoved = ({ nodeType, token }: ISequenceNode) => {
        const { sheetName, unitId } = deserializeRangeWithSheet(token);
        return nodeType !== sequenceNodeType.STRING && !unitId && isSame(sheetName, removed);
      };
      // The grid does this for references to cells, but not for names such as `一月!合计`.
      const withoutSheet = (formula: string) => {
        // Reading the nodes of all formulas would take seconds in a large workbook.
        if (!formula.toLowerCase().includes(removed.toLowerCase().replaceAll("'", "''"))) return formula;
        const nodes = lexer.sequenceNodesBuilder(formula) ?? [];
        const tokens = nodes.map((node) => (typeof node === 'string' ? node : isRemoved(node) ? '#REF!' : node.token));
        return tokens.includes('#REF!') ? `=${tokens.join('')}` : formula;
      };
      const { redos, undos } = changeFormulas(parts, (formula) => withoutSheet(changeEnds(formula, neighbour)));
      const isKept = ({ params: change }: FormulaMutation) => change.subUnitId !== subUnitId;
      return { redos: redos.filter(isKept), undos: undos.filter(isKept) };
    },
  });
}

/** The grid expects that a reference moves with its cells and follows its sheet. This one doesn't, nor does a text. */
function recomputeAfterShifts({ services, workbook }: Parts): void {
  const conversions = services.get(IActiveDirtyManagerService);
  const shifts = Array.from(conversions.getDirtyConversionMap().keys()).filter((id) => SHIFT.test(id));
  for (const commandId of [SetWorksheetNameMutation.id, ...shifts]) {
    const conversion = conversions.get(commandId);
    conversions.register(commandId, {
      commandId,
      getDirtyData(command) {
        const data = conversion?.getDirtyData(command);
        const dirtyRanges: IUnitRange[] = [];
        /** By sheet and column. The engine compares each formula with all ranges, so neighbours share one. */
        const lastRanges = new Map<string, IUnitRange['range']>();
        forEachFormula(workbook, (formula, sheetId, row, column) => {
          let isFound = INDIRECT.test(formula);
          replaceSheetRanges(formula, () => void (isFound = true));
          if (!isFound) return;
          const key = `${sheetId}/${column}`;
          const above = lastRanges.get(key);
          if (above?.endRow === row - 1) above.endRow = row;
          else {
            const range = { startRow: row, endRow: row, startColumn: column, endColumn: column };
            lastRanges.set(key, range);
            dirtyRanges.push({ unitId: workbook.getId(), sheetId, range });
          }
        });
        // With the name of a removed sheet, the engine would find the sheet again, without its cells.
        const dirtyNameMap = commandId === RemoveSheetMutation.id ? {} : data?.dirtyNameMap;
        return { ...data, dirtyNameMap, dirtyRanges: dirtyRanges.concat(data?.dirtyRanges ?? []) };
      },
    });
  }
}

function forEachFormula(
  workbook: Parts['workbook'],
  visit: (formula: string, sheetId: string, row: number, column: number) => void,
): void {
  for (const sheet of workbook.getWorkbook().getSheets()) {
    sheet.getCellMatrix().forValue((row, column, cell) => {
      if (cell?.f && (cell.f.includes('!') || INDIRECT.test(cell.f))) visit(cell.f, sheet.getSheetId(), row, column);
    });
  }
}

interface FormulaMutation {
  id: string;
  params: {
    unitId: string;
    subUnitId?: string;
    cellValue?: Record<number, Record<number, { f: string }>>;
    formulaOrRefString?: string;
  };
}

/** Returns the mutations that change the formulas of cells and names, and those that undo it. */
function changeFormulas({ services, workbook }: Parts, change: (formula: string) => string) {
  const unitId = workbook.getId();
  const redos: FormulaMutation[] = [];
  const undos: FormulaMutation[] = [];
  forEachFormula(workbook, (formula, subUnitId, row, column) => {
    const changed = change(formula);
    if (changed === formula) return;
    for (const [list, f] of [
      [redos, changed],
      [undos, formula],
    ] as const) {
      // In a large workbook, a mutation for each cell would take seconds.
      if (list.at(-1)?.params.subUnitId !== subUnitId) {
        // The trigger keeps the range of an array formula.
        const params = { unitId, subUnitId, cellValue: {}, trigger: RemoveSheetCommand.id };
        list.push({ id: SetRangeValuesMutation.id, params });
      }
      (list.at(-1)!.params.cellValue![row] ??= {})[column] = { f };
    }
  });
  for (const name of Object.values(services.get(IDefinedNamesService).getDefinedNameMap(unitId) ?? {})) {
    const formulaOrRefString = change(`=${name.formulaOrRefString}`).slice(1);
    if (formulaOrRefString === name.formulaOrRefString) continue;
    redos.push({ id: SetDefinedNameMutation.id, params: { unitId, ...name, formulaOrRefString } });
    undos.push({ id: SetDefinedNameMutation.id, params: { unitId, ...name } });
  }
  return { redos, undos };
}
