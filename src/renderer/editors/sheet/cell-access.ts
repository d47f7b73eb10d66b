import type { DockElementContextPayload } from '#shared/chat/elements';
import { isInsideSheet } from '#shared/workbook/address';
import type { DockEditResult } from '../../dock/index.ts';
import { a1ToRowColumn, buildSheetCellRef, parseEditorElementRef } from '../references/element-refs.ts';
import { MAX_PICK_TEXT, textMatches } from '../references/text-match.ts';

const MAX_LABEL_TEXT = 120;
const MAX_QUOTED_TEXT = 80;

/** Rows and columns count from 0. */
interface SheetCell {
  sheetName: string;
  row: number;
  column: number;
  a1: string;
}

/** The top left cell of the selection. */
export interface SheetSelectionSnapshot extends SheetCell {
  displayValue: string;
  formula?: string;
}

export interface SheetCellTarget extends SheetCell {
  /** The sheet's position among the tabs. */
  order: number;
}

export interface CellGrid {
  sheetNames(): string[];
  displayText(target: SheetCellTarget): string;
  /** Resolves once the formulas have caught up with the changes. */
  settle(): Promise<void>;
  /** Whether the user is editing the cell. Their text would replace any other. */
  isBeingEdited(target: SheetCellTarget): boolean;
  /** Whether the cell can't change alone because an array formula fills it and others. */
  isInArray(target: SheetCellTarget): boolean;
  setValue(target: SheetCellTarget, text: string): void;
  /** Returns false if the sheet is hidden. */
  reveal(target: SheetCellTarget): boolean;
}

type Refusal = Extract<DockEditResult, { ok: false }>;

const refuse = (code: Refusal['code'], message: string): Refusal => ({ ok: false, code, message });

export function buildSheetPickPayload(
  tabId: string,
  docVersion: number,
  source: string | undefined,
  { sheetName, a1, row, column, displayValue, formula }: SheetSelectionSnapshot,
): DockElementContextPayload {
  const text = displayValue.slice(0, MAX_PICK_TEXT);
  return {
    surfaceKind: 'xlsx',
    tabId,
    ref: buildSheetCellRef(docVersion, sheetName, a1),
    capturedAt: Date.now(),
    ...(source && { source }),
    label: `${sheetName}!${a1}${text && ` = ${text.slice(0, MAX_LABEL_TEXT)}`}`,
    ...(text && { text }),
    editable: true,
    docVersion,
    fields: {
      工作表: sheetName,
      单元格: a1,
      行: row + 1,
      列: column + 1,
      ...(text && { 当前值: text }),
      ...(formula && { 公式: formula }),
    },
  };
}

function resolveSheetCell(grid: CellGrid, ref: string, docVersion: number): SheetCellTarget | Refusal {
  const parsed = parseEditorElementRef(ref);
  if (parsed?.kind !== 'sheet-cell') return refuse('STALE_REF', '不是表格单元格引用');
  if (parsed.docVersion !== docVersion) return refuse('STALE_REF', '文档版本已变化');
  const order = grid.sheetNames().indexOf(parsed.sheet);
  if (order < 0) return refuse('NOT_FOUND', `工作表 ${parsed.sheet} 不存在`);
  const cell = a1ToRowColumn(parsed.a1);
  if (!cell || !isInsideSheet({ row: cell.row + 1, column: cell.column + 1 }))
    return refuse('STALE_REF', 'A1 地址不合法');
  return { sheetName: parsed.sheet, order, ...cell, a1: parsed.a1 };
}

/** Returns what the cell shows. */
export function readSheetCell(grid: CellGrid, ref: string, docVersion: number): string | undefined {
  const target = resolveSheetCell(grid, ref, docVersion);
  return 'ok' in target ? undefined : grid.displayText(target);
}

export function writeSheetCell(
  grid: CellGrid,
  ref: string,
  text: string,
  expected: string | undefined,
  docVersion: number,
): DockEditResult {
  const target = resolveSheetCell(grid, ref, docVersion);
  if ('ok' in target) return target;
  const current = grid.displayText(target);
  if (!textMatches(current, expected)) {
    return refuse('VALUE_MISMATCH', `单元格当前值已变化（现为「${current.slice(0, MAX_QUOTED_TEXT)}」），请重新拾取`);
  }
  if (grid.isBeingEdited(target)) return refuse('VALUE_MISMATCH', '用户正在编辑这个单元格，请稍后重试');
  if (grid.isInArray(target)) return refuse('UNSUPPORTED', '单元格属于一个数组公式，不能单独修改');
  grid.setValue(target, text);
  return { ok: true, dirty: true };
}

export function locateSheetCell(grid: CellGrid, ref: string, docVersion: number): boolean {
  const target = resolveSheetCell(grid, ref, docVersion);
  return !('ok' in target) && grid.reveal(target);
}
