import {
  IActiveDirtyManagerService,
  IDefinedNamesService,
  LexerTreeBuilder,
  RemoveSheetCommand,
  SetDefinedNameMutation,
  SetRangeValuesMutation,
  SetWorksheetNameMutation,
  SheetInterceptorService,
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
const NAME = String.raw`[\p{L}_][\p{L}\d_.]*`;
/** `一月:三月!B2` or `'1 月:3 月'!B2:B9`. */
const SHEET_RANGE = new RegExp(
  String.raw`(?:'((?:[^':]|'')+:(?:[^':]|'')+)'|(?<![\p{L}\d_.$])(${NAME}:${NAME}))!(${CELLS})|${LITERAL}`,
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

const PLAIN_NAME = new RegExp(`^${NAME}$`, 'u');
const isPlain = (name: string) => PLAIN_NAME.test(name) && !needsQuoting(name.toUpperCase());

/** LibreOffice can't read the names in quotes, so they get them only where they must. */
const referenceTo = (names: string[], cells: string) =>
  `${names.every(isPlain) ? names.join(':') : quote(names.join(':'))}!${cells}`;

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
      const unitId = workbook.getId();
      for (const change of changeFormulas(parts, rename).redos)
        api.syncExecuteCommand(change.id, change.params, { onlyLocal: true });
      for (const definition of Object.values(services.get(IDefinedNamesService).getDefinedNameMap(unitId) ?? {})) {
        const formulaOrRefString = rename(definition.formulaOrRefString);
        if (formulaOrRefString === definition.formulaOrRefString) continue;
        const params = { unitId, ...definition, formulaOrRefString };
        api.syncExecuteCommand(SetDefinedNameMutation.id, params, { onlyLocal: true });
      }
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
      const withoutSheet = (formula: string) =>
        '=' +
        lexer
          .sequenceNodesBuilder(formula)!
          .map((node) => {
            if (typeof node === 'string') return node;
            const isRemoved =
              node.nodeType === sequenceNodeType.REFERENCE &&
              isSame(deserializeRangeWithSheet(node.token).sheetName, removed);
            return isRemoved ? '#REF!' : node.token;
          })
          .join('');
      const { redos, undos } = changeFormulas(parts, (formula) => {
        const changed = changeEnds(formula, neighbour);
        return changed === formula ? formula : withoutSheet(changed);
      });
      const isKept = ({ params: change }: (typeof redos)[number]) => change.subUnitId !== subUnitId;
      return { redos: redos.filter(isKept), undos: undos.filter(isKept) };
    },
  });
}

/** The grid expects that a reference moves with its cells and follows its sheet, and this one doesn't. */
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
        forEachFormula(workbook, (formula, sheetId, row, column) => {
          let isFound = false;
          replaceSheetRanges(formula, () => void (isFound = true));
          const range = { startRow: row, endRow: row, startColumn: column, endColumn: column };
          if (isFound) dirtyRanges.push({ unitId: workbook.getId(), sheetId, range });
        });
        return { ...data, dirtyRanges: dirtyRanges.concat(data?.dirtyRanges ?? []) };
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
      if (cell?.f?.includes('!')) visit(cell.f, sheet.getSheetId(), row, column);
    });
  }
}

/** Returns the mutations that change the formulas, and those that undo it. */
function changeFormulas({ workbook }: Parts, change: (formula: string) => string) {
  const mutationOf = (subUnitId: string, row: number, column: number, f: string) => ({
    id: SetRangeValuesMutation.id,
    params: {
      unitId: workbook.getId(),
      subUnitId,
      cellValue: { [row]: { [column]: { f } } },
      // Keeps the range of an array formula.
      trigger: RemoveSheetCommand.id,
    },
  });
  const redos: ReturnType<typeof mutationOf>[] = [];
  const undos: typeof redos = [];
  forEachFormula(workbook, (formula, sheetId, row, column) => {
    const changed = change(formula);
    if (changed === formula) return;
    redos.push(mutationOf(sheetId, row, column, changed));
    undos.push(mutationOf(sheetId, row, column, formula));
  });
  return { redos, undos };
}
