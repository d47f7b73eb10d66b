import {
  DrawingApplyType,
  type IDrawingJsonUndo1,
  ISheetDrawingService,
  SetDrawingApplyMutation,
} from '@univerjs/preset-sheets-drawing';
import type { DrawingAnchor } from '#shared/workbook/drawings/types';
import type { GridParts } from './create-grid.ts';

const PICTURE_COMMAND = /^sheet\.command\.(?!save-).*(?:-image|-drawing)/;

export interface Picture {
  anchor: DrawingAnchor;
  /** Returns a data URL. */
  draw(size: { width: number; height: number }): string;
}

/** Shows a picture over the cells. It is no change of the document, and undo doesn't remove it. */
export async function insertPicture(
  { api, workbook, services }: GridParts,
  sheetId: string,
  picture: Picture,
): Promise<void> {
  const sheet = workbook.getSheetBySheetId(sheetId)!;
  const { fromColumn, fromRow, fromColumnOffset, fromRowOffset, toColumn = 0, toRow = 0, ...anchor } = picture.anchor;
  const lines = sheet.getSheet();
  const span = (from: number, to: number, sizeOf: (index: number) => number) =>
    Array.from({ length: Math.min(to - from, 1000) }, (_, step) => sizeOf(from - 1 + step)).reduce(
      (sum, size) => sum + size,
      0,
    );
  const size = {
    width:
      anchor.width ??
      span(fromColumn, toColumn, (index) => (lines.getColVisible(index) ? sheet.getColumnWidth(index) : 0)) +
        (anchor.toColumnOffset ?? 0) -
        fromColumnOffset,
    height:
      anchor.height ??
      span(fromRow, toRow, (index) => (lines.getRowVisible(index) ? sheet.getRowHeight(index) : 0)) +
        (anchor.toRowOffset ?? 0) -
        fromRowOffset,
  };
  // Hidden rows or columns hide what lies on them.
  if (!(size.width > 0 && size.height > 0)) return;
  const image = await sheet
    .newOverGridImage()
    .setSource(picture.draw(size), api.Enum.ImageSourceType.BASE64)
    .setColumn(Math.max(0, fromColumn - 1))
    .setRow(Math.max(0, fromRow - 1))
    .setColumnOffset(fromColumnOffset)
    .setRowOffset(fromRowOffset)
    .setWidth(size.width)
    .setHeight(size.height)
    .buildAsync();
  const { unitId, subUnitId, redo, objects } = services
    .get(ISheetDrawingService)
    .getBatchAddOp([image]) as IDrawingJsonUndo1;
  const params = { unitId, subUnitId, op: redo, objects, type: DrawingApplyType.INSERT };
  api.syncExecuteCommand(SetDrawingApplyMutation.id, params, { onlyLocal: true });
}

export const pictureIds = ({ workbook, services }: GridParts, sheetId: string): string[] =>
  services.get(ISheetDrawingService).getDrawingOrder(workbook.getId(), sheetId);

export function removePictures({ api, workbook, services }: GridParts, subUnitId: string, ids: string[]): void {
  const unitId = workbook.getId();
  const removed = ids.map((drawingId) => ({ unitId, subUnitId, drawingId }));
  const { redo, objects } = services.get(ISheetDrawingService).getBatchRemoveOp(removed) as IDrawingJsonUndo1;
  const params = { unitId, subUnitId, op: redo, objects, type: DrawingApplyType.REMOVE };
  api.syncExecuteCommand(SetDrawingApplyMutation.id, params, { onlyLocal: true });
}

/** A save keeps the file's own drawings, so a change of their pictures would be lost. */
export function lockPictures({ api }: GridParts, onRefused: () => void): void {
  api.addEvent(api.Event.BeforeCommandExecute, (event) => {
    if (!PICTURE_COMMAND.test(event.id)) return;
    event.cancel = true;
    onRefused();
  });
}
