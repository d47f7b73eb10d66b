import {
  ContextMenuPosition,
  IEditorBridgeService,
  ILayoutService,
  IMenuManagerService,
  MenuItemType,
  SetTriggerFormulaCalculationStartMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { CommandType, type ICellData, ICommandService, type Nullable } from '@univerjs/presets';
import { type CellAddress, type CellRange, columnLabel } from '#shared/workbook/address';
import type { GridWorkbook, LoadedWorkbook } from '#shared/workbook/grid/records';
import type { CellGrid, SheetCellTarget, SheetSelectionSnapshot } from '../cell-access.ts';
import { computeInWorker } from './calculation.ts';
import { showChineseDigits } from './chinese-digits.ts';
import { copyResults } from './copied-results.ts';
import { type GridParts, createGrid } from './create-grid.ts';
import { continueMonths } from './dragged-series.ts';
import { enterText, readEntries } from './entered-cells.ts';
import { showFilteredRows, tellFilteredRows } from './filtered-rows.ts';
import { watchFocus } from './focus.ts';
import { limitSuggestionKeys } from './formula-suggestions.ts';
import { growTo } from './grow.ts';
import { countInsertedLines } from './inserted-lines.ts';
import { followMovedText } from './moved-text.ts';
import { keepMovedResults } from './outside-results.ts';
import { readPastedCells } from './pasted-cells.ts';
import { type Picture, insertPicture, lockPictures, pictureIds, removePictures } from './pictures.ts';
import { readRecords } from './read-records.ts';
import { keepRemovedLines } from './removed-lines.ts';
import { keepFormats } from './result-formats.ts';
import { raisedTextOf } from './rich-text.ts';
import { completeSelectedLines } from './selected-lines.ts';
import { ShiftLog, type ShiftParams } from './shift-log.ts';
import { speakSelectedCell } from './spoken-cell.ts';
import { followTables } from './typed-tables.ts';
import { showUndoneMoves } from './undone-moves.ts';
import { isInArray, keepArraysWhole } from './whole-arrays.ts';

const CHANGE = /^sheet\.mutation\.(?!set-worksheet-row-auto-height|empty)|^formula\.mutation\.\w+-defined-name/;
const COPY_SHEET = 'sheet.command.copy-sheet';
const COMMENT_ENTRY = 'zarn-sheet-comment-menu-item';
/** A calculation that reports no progress for so long has failed, and a save stores the old results. */
const MAX_CALCULATION_PAUSE_MS = 60_000;

/** Tells the agent that 10⁵ isn't 105. */
const textOf = (cell: { getCellData(): Nullable<ICellData>; getDisplayValue(): string }) =>
  raisedTextOf(cell.getCellData()) ?? cell.getDisplayValue();

export interface GridHooks {
  onChange(): void;
  /** Tells when a text is being typed into a cell, and when it has been entered or cancelled. */
  onTyping(isTyping: boolean): void;
  onSheetActivated(sheetId: string): void;
  onPictureRefused(): void;
  /** Tells that cells can't move because a filter hides rows there. */
  onMoveRefused(): void;
  /** Tells that rows or columns were inserted, deleted or moved, so that addresses mean other cells. */
  onShift(): void;
  /** Tells that only a part of an array formula's range would have changed. */
  onArrayRefused(): void;
  /** Tells that a calculation didn't end, so some results are those from before the change. */
  onCalculationStopped(): void;
  onSaveKey(): void;
  /** Adds "评论" to the menu of the cells. */
  onComment?: () => void;
}

/** The spreadsheet component. Only this folder knows its interface. */
export class SheetGrid implements CellGrid {
  /** Resolves once the cells are drawn, which pictures need for their positions. */
  readonly rendered: Promise<void>;
  readonly #parts: GridParts;
  readonly #container: HTMLElement;
  readonly #shifts = new ShiftLog();
  /** The sheets that others are copies of. */
  readonly #originals = new Map<string, string>();
  readonly #stopWatchingFocus: () => void;
  readonly #stopComputing: () => void;
  #calculation: Promise<void> | undefined;
  /** Whether a cell has changed since the last calculation started. */
  #isOutdated = false;
  #hasUncertainResults = false;

  constructor(container: HTMLElement, records: LoadedWorkbook, hooks: GridHooks) {
    this.#container = container;
    this.#parts = createGrid(container, records, () => hooks.onArrayRefused());
    const onUncertain = () => void (this.#hasUncertainResults = true);
    const onStuck = () => {
      // A save goes on with the results that there are.
      this.#isOutdated = false;
      onUncertain();
      hooks.onCalculationStopped();
    };
    const readTables = followTables(this.#parts, records.tables, this.#shifts);
    this.#stopComputing = computeInWorker(this.#parts, readTables, onStuck, onUncertain);
    const { api } = this.#parts;
    let isTyping = false;
    this.rendered = new Promise((resolve) => {
      api.addEvent(api.Event.LifeCycleChanged, ({ stage }) => stage >= api.Enum.LifecycleStages.Rendered && resolve());
    });
    api.addEvent(api.Event.CommandExecuted, ({ id, params, options }) => {
      // The results of one calculation may require another, and a save waits for both.
      if (id === SetTriggerFormulaCalculationStartMutation.id) this.#isOutdated = true;
      // Computed results and the chart pictures are marked as local.
      if (!CHANGE.test(id) || options?.onlyLocal) return;
      const { shifts } = this;
      this.#recordShift(id, params as ShiftParams);
      if (this.shifts !== shifts) hooks.onShift();
      this.#expectResults();
      hooks.onChange();
    });
    api.getFormula().calculationStart(() => (this.#isOutdated = false));
    // Otherwise a reload or closing the tab would drop the text without a question.
    api.addEvent(api.Event.SheetEditChanging, () => hooks.onTyping((isTyping = true)));
    api.addEvent(api.Event.SheetEditEnded, ({ isConfirm }) => {
      // The text reaches its cell only after this event.
      if (isTyping && isConfirm) hooks.onChange();
      hooks.onTyping((isTyping = false));
    });
    api.addEvent(api.Event.ActiveSheetChanged, ({ activeSheet }) => hooks.onSheetActivated(activeSheet.getSheetId()));
    // The input of the formula bar ends the page. Unless something follows it, Ctrl+A in the chat selects nothing.
    void this.rendered.then(() => {
      for (const input of document.querySelectorAll('body > [id^="univer-doc-selection"]'))
        input.append(document.createElement('br'));
    });
    this.#stopWatchingFocus = watchFocus(this.#parts, container, () => hooks.onSaveKey());
    speakSelectedCell(this.#parts, container);
    this.#followCopies();
    completeSelectedLines(this.#parts);
    showUndoneMoves(this.#parts);
    followMovedText(this.#parts.services);
    tellFilteredRows(this.#parts, () => hooks.onMoveRefused());
    keepRemovedLines(this.#parts);
    keepMovedResults(this.#parts);
    keepFormats(this.#parts);
    keepArraysWhole(this.#parts, () => hooks.onArrayRefused());
    copyResults(this.#parts);
    limitSuggestionKeys(this.#parts);
    readEntries(this.#parts);
    readPastedCells(this.#parts);
    continueMonths(this.#parts);
    showChineseDigits(this.#parts);
    countInsertedLines(this.#parts, readTables);
    lockPictures(this.#parts, () => hooks.onPictureRefused());
    if (hooks.onComment) this.#addCommentEntry(hooks.onComment);
  }

  get shifts(): string {
    return this.#shifts.state;
  }

  /** Whether some results may be from before a change, or not those of other programs. */
  get hasUncertainResults(): boolean {
    return this.#hasUncertainResults;
  }

  get activeSheetId(): string {
    return this.#parts.workbook.getActiveSheet().getSheetId();
  }

  get cellArea(): Element | null {
    return this.#container.querySelector('canvas[id^="univer-sheet-main-canvas"]');
  }

  sheetNames(): string[] {
    return this.#parts.workbook.getSheets().map((sheet) => sheet.getSheetName());
  }

  readSelection(): SheetSelectionSnapshot | undefined {
    const sheet = this.#parts.workbook.getActiveSheet();
    const range = sheet.getSelection()?.getActiveRangeList()[0];
    if (!range) return undefined;
    const [row, column] = [range.getRow(), range.getColumn()];
    const cell = sheet.getRange(row, column);
    const formula = cell.getFormula();
    return {
      sheetName: sheet.getSheetName(),
      row,
      column,
      a1: columnLabel(column + 1) + (row + 1),
      displayValue: textOf(cell),
      ...(formula.startsWith('=') && { formula }),
    };
  }

  displayText(target: SheetCellTarget): string {
    return textOf(this.#cell(target));
  }

  isBeingEdited({ order, row, column }: SheetCellTarget): boolean {
    const { workbook, services } = this.#parts;
    const place = services.get(IEditorBridgeService).getEditLocation();
    const isPlace = place?.sheetId === workbook.getSheets()[order]!.getSheetId();
    return workbook.isCellEditing() && isPlace && place.row === row && place.column === column;
  }

  isInArray({ order, row, column }: SheetCellTarget): boolean {
    return isInArray(this.#parts, this.#parts.workbook.getSheets()[order]!.getSheetId(), row, column);
  }

  /** Enters the text as if it were typed, except that one such as "0012" keeps its zeros. */
  setValue(target: SheetCellTarget, text: string): void {
    enterText(this.#parts, this.#cell(target), /^0\d+$/.test(text) ? `'${text}` : text);
  }

  /** Whether the cell is used or near a used one. */
  isNearContent({ order, row, column }: SheetCellTarget): boolean {
    const sheet = this.#parts.workbook.getSheets()[order]!;
    return row < sheet.getMaxRows() && column < sheet.getMaxColumns();
  }

  /** The first visible cell that isn't frozen. */
  get corner(): CellAddress {
    const sheet = this.#parts.workbook.getActiveSheet();
    const { sheetViewStartRow, sheetViewStartColumn } = sheet.getScrollState();
    const { ySplit, xSplit } = sheet.getFreeze();
    return { row: sheetViewStartRow + ySplit, column: sheetViewStartColumn + xSplit };
  }

  /** Selects the cell and scrolls to it, or to `corner`. */
  reveal(target: SheetCellTarget, corner: CellAddress = target): boolean {
    const { workbook } = this.#parts;
    const sheet = workbook.getSheets()[target.order]!;
    if (sheet.isSheetHidden()) return false;
    workbook.setActiveSheet(sheet);
    this.#cell(target).activate();
    sheet.scrollToCell(corner.row, corner.column);
    return true;
  }

  focus(): void {
    this.#parts.services.get(ILayoutService).focus();
  }

  insertPicture(sheetId: string, picture: Picture): Promise<void> {
    return insertPicture(this.#parts, sheetId, picture);
  }

  pictureIds(sheetId: string): string[] {
    return pictureIds(this.#parts, sheetId);
  }

  removePictures(sheetId: string, ids: string[]): void {
    if (ids.length > 0) removePictures(this.#parts, sheetId, ids);
  }

  /** Enters what is being typed into its cell. */
  async commitEdit(): Promise<void> {
    const { workbook } = this.#parts;
    if (workbook.isCellEditing()) await workbook.endEditingAsync(true);
  }

  async settle(): Promise<void> {
    await this.#calculation;
  }

  /** Shows the rows again whose filter isn't in `kept`, by sheet name. Resolves once the totals count them. */
  async showFilteredRows(kept: ReadonlyMap<string, CellRange>): Promise<void> {
    if (showFilteredRows(this.#parts, kept)) this.#expectResults();
    await this.settle();
  }

  readRecords(): GridWorkbook {
    return readRecords(this.#parts);
  }

  dispose(): void {
    this.#stopWatchingFocus();
    this.#stopComputing();
    this.#parts.univer.dispose();
  }

  #expectResults(): void {
    this.#isOutdated = true;
    this.#calculation ??= this.#awaitResults();
  }

  async #awaitResults(): Promise<void> {
    const formulas = this.#parts.api.getFormula();
    let isProgressing: boolean;
    const progress = formulas.calculationProcessing(() => (isProgressing = true));
    do {
      this.#isOutdated = false;
      isProgressing = false;
      await formulas.onCalculationResultApplied(MAX_CALCULATION_PAUSE_MS).then(
        () => (isProgressing = false),
        () => (this.#hasUncertainResults ||= !isProgressing),
      );
    } while (this.#isOutdated || isProgressing);
    progress.dispose();
    this.#calculation = undefined;
  }

  /** The mutation that inserts a copy doesn't name its original. */
  #followCopies(): void {
    this.#parts.services.get(SheetInterceptorService).interceptCommand({
      getMutations: ({ id, params }) => {
        const { subUnitId, targetSubUnitId } = (params ?? {}) as Partial<Record<string, string>>;
        if (id === COPY_SHEET && subUnitId && targetSubUnitId) this.#originals.set(targetSubUnitId, subUnitId);
        return { redos: [], undos: [] };
      },
    });
  }

  #recordShift(mutation: string, params: ShiftParams): void {
    const original = this.#originals.get(params.sheet?.id ?? '');
    if (mutation === 'sheet.mutation.insert-sheet' && original) this.#shifts.recordCopy(params.sheet!.id, original);
    if (mutation === 'sheet.mutation.remove-sheet') this.#shifts.recordRemoval(params.subUnitId!);
    this.#shifts.record(mutation, params, (axis) => {
      const sheet = this.#parts.workbook.getSheetBySheetId(params.subUnitId ?? '');
      return (axis === 'row' ? sheet?.getMaxRows() : sheet?.getMaxColumns()) ?? 0;
    });
  }

  #cell({ order, row, column }: SheetCellTarget) {
    const sheet = this.#parts.workbook.getSheets()[order]!;
    growTo(this.#parts, sheet.getSheetId(), { row, column });
    return sheet.getRange(row, column);
  }

  #addCommentEntry(onComment: () => void): void {
    const { services } = this.#parts;
    const handler = () => {
      onComment();
      return true;
    };
    services.get(ICommandService).registerCommand({ id: COMMENT_ENTRY, type: CommandType.OPERATION, handler });
    const entry = { menuItemFactory: () => ({ id: COMMENT_ENTRY, type: MenuItemType.BUTTON, title: '评论' }) };
    // A group of its own puts the entry above the grid's, with a divider.
    const group = { 'zarn-sheet-comment': { order: -10, [COMMENT_ENTRY]: entry } };
    services.get(IMenuManagerService).mergeMenu({ [ContextMenuPosition.MAIN_AREA]: group });
  }
}
