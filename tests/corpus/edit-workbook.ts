/*
 * Overwrites one text cell of a workbook in the grid and checks the save in two ways. The editor
 * must show the new text after reopening, and outside the cell's own sheet no part may differ,
 * apart from a few expected differences that are stripped before comparing. The cell is chosen
 * from the original's bytes before the editor opens, and the same address is selected both times.
 * A workbook without a suitable cell gives false.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { openOfficeArchive } from '#shared/files/office-archive';
import { columnLabel, matchCellRange } from '#shared/workbook/address';
import { loadWorkbook } from '#shared/workbook/package/load-workbook';
import { resolveWorkbookSheets } from '#shared/workbook/package/outline';
import { sheetEditor } from '../editors/sheet-grid.ts';
import type { EditDocument } from './edit-document.ts';

const NEW_TEXT = 'Edited 已修改 <&>';

export const editWorkbook: EditDocument = async ({ page, files }, name, original) => {
  const target = findText(original);
  if (!target) return false;
  const editor = sheetEditor(page);
  async function openAtTarget(): Promise<void> {
    await files.open(name);
    await editor.ready();
    await editor.pane.getByText(target!.sheet, { exact: true }).last().click();
    await editor.select(target!.address);
  }

  await openAtTarget();
  await page.keyboard.type(NEW_TEXT);
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+s');
  await editor.state('已保存').waitFor();

  await openAtTarget();
  // The comment popup quotes the selected cell. A click without a pointer event leaves the selection alone.
  await editor.pane.getByRole('button', { name: '评论' }).click();
  const { x, y } = (await editor.canvas.boundingBox())!;
  await editor.canvas.dispatchEvent('click', { clientX: x + 100, clientY: y + 100 });
  await page.getByRole('dialog', { name: '评论' }).getByText(NEW_TEXT).waitFor();
  await page.keyboard.press('Escape');

  // The edited sheet's own part is not compared. The shared strings are a part of their own, so a
  // change there is reported.
  const changed = changedParts(original, await readFile(join(files.folder, name))).filter(
    (part) => part !== target.part,
  );
  if (changed.length > 0) throw new Error(`other parts changed: ${changed.join(', ')}`);
  return true;
};

/** The last text that the user can see on the first sheet that has one. */
function findText(bytes: Uint8Array) {
  const archive = openOfficeArchive(bytes);
  const { sheets } = resolveWorkbookSheets(archive);
  for (const [index, sheet] of loadWorkbook(archive).worksheets.entries()) {
    const merges = sheet.merges.flatMap((ref) => matchCellRange(ref) ?? []);
    // The top left cell of a merged range is the one that shows, and only there do row and column
    // add up to no more than top + left. With top 2 and left 2, cell (2, 2) gives 4 and stays
    // visible, while (2, 3) gives 5 and is covered.
    const isCovered = (row: number, column: number) =>
      sheet.columns.some((entry) => entry.index === column && entry.hidden) ||
      merges.some(
        ({ top, left, bottom, right }) =>
          row >= top && row <= bottom && column >= left && column <= right && row + column > top + left,
      );
    // Hidden rows and sheets that are not visible contribute no cells. Formulas are passed over,
    // since typing would replace them.
    const cell = [...sheet.rows.values()]
      .flatMap(({ hidden, cells }) => (hidden || sheet.state !== 'visible' ? [] : cells))
      .findLast(
        ({ value, formula, row, column }) => typeof value === 'string' && value && !formula && !isCovered(row, column),
      );
    // Pairs the two lists by position, so both must hold the sheets in the same order.
    if (cell) return { sheet: sheet.name, part: sheets[index]!.path, address: columnLabel(cell.column) + cell.row };
  }
  return undefined;
}

/**
 * Ignores the calculation chain, its entries in other parts, the request to calculate on loading, the charts' copies,
 * prefixes, and results of array formulas that the file had no cells for.
 */
function changedParts(original: Uint8Array, saved: Uint8Array): string[] {
  const [before, after] = [unzipSync(original), unzipSync(saved)];
  // The second argument of strFromU8 makes one character of each byte, so pictures and other parts
  // that are not text can be compared this way too.
  const textOf = (bytes: Uint8Array | undefined) =>
    bytes &&
    strFromU8(bytes, true)
      .replace(/<[^<>]*calcChain[^<>]*>| fullCalcOnLoad="\w+"/g, '')
      .replace(/<c:(num|str|multiLvlStr)Cache>[^]*?<\/c:\1Cache>/g, '')
      .replace(/ xmlns(?::\w+)?="[^"]*"/g, '')
      .replace(/(<\/?)\w+:/g, '$1')
      .replace('<calcPr/>', '');
  const isChanged = (part: string) => {
    const old = textOf(before[part]);
    // If the old sheet has an array formula but no cell B3, a saved cell B3 that holds just a
    // value is dropped before comparing. Had B3 been there before, a new value in it would count
    // as a change.
    const isNewResult = (address: string) => old?.includes('t="array"') && !old.includes(` r="${address}"`);
    const current = textOf(after[part])?.replace(/<c r="(\w+)"><v>[^<]*<\/v><\/c>/g, (cell, address: string) =>
      isNewResult(address) ? '' : cell,
    );
    return current !== old;
  };
  return Object.keys({ ...before, ...after }).filter((part) => !part.endsWith('calcChain.xml') && isChanged(part));
}
