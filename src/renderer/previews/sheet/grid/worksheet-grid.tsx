import { type CSSProperties, memo, useMemo, useRef } from 'react';
import { columnLabel } from '#shared/workbook/address';
import type { PreviewSheet, PreviewStyle } from '#shared/workbook/preview-model';
import { copyCells, type GridText } from '../../copy-cells.ts';
import { useDisplayablePicture } from '../../pictures/use-displayable-picture.ts';
import { SelectedBlock } from '../../selected-block.tsx';
import { useGridView } from '../../use-grid-view.ts';
import { WorkbookChart } from '../chart/workbook-chart.tsx';
import { axisIndexAtOffset, shownItems } from './axis.ts';
import { COLUMN_HEADER_HEIGHT, ROW_HEADER_WIDTH, drawingStyle } from './geometry.ts';
import type { GridModel } from './grid-cell.tsx';
import { GridRow } from './grid-row.tsx';
import { SheetShapes } from './sheet-shapes.tsx';
import { useGridModel } from './use-grid-model.ts';
import classes from './worksheet-grid.module.css';

/** How far cells are drawn beyond the visible area, in pixels. */
const OVERSCAN = 120;

interface WorksheetGridProps {
  sheet: PreviewSheet;
  styles: PreviewStyle[];
  /** Called if the shapes can't be drawn. */
  onShapesFailure(): void;
}

export function WorksheetGrid({ sheet: latest, styles, onShapesFailure }: WorksheetGridProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const { scrollLeft, scrollTop, width, height, ends } = useGridView(scroller);
  const grid = useGridModel(latest, styles, width - ROW_HEADER_WIDTH, height - COLUMN_HEADER_HEIGHT);
  const { sheet, rowOffsets, columnOffsets } = grid;

  const firstRow = axisIndexAtOffset(rowOffsets, scrollTop - OVERSCAN);
  const rows = shownItems(rowOffsets, firstRow, axisIndexAtOffset(rowOffsets, scrollTop + height + OVERSCAN));
  const firstColumn = axisIndexAtOffset(columnOffsets, scrollLeft - OVERSCAN);
  const lastColumn = axisIndexAtOffset(columnOffsets, scrollLeft + width + OVERSCAN);
  const columns = useMemo(
    () => shownItems(columnOffsets, firstColumn, lastColumn),
    [columnOffsets, firstColumn, lastColumn],
  );
  // A merged area is drawn by its top row, which may be hidden or above the view.
  const mergeRows = sheet.merges
    .filter(({ top, bottom }) => top <= (rows.at(-1) ?? 0) && bottom >= firstRow)
    .map(({ top }) => top);
  const drawnRows = [...new Set([...mergeRows, ...ends.map(({ row }) => row), ...rows])].toSorted((a, b) => a - b);

  return (
    <div
      ref={scroller}
      className={classes.scroller}
      tabIndex={0}
      data-reading="cells"
      onCopy={(event) =>
        copyCells(event, {
          texts: () => gridTexts(grid),
          rows: (first, last) => shownItems(rowOffsets, first, last),
          columns: (first, last) => shownItems(columnOffsets, first, last),
        })
      }
    >
      {/* It doesn't take the focus: in a focused grid, screen readers leave the arrow keys to the page. */}
      <div
        className={classes.canvas}
        role="grid"
        aria-label={sheet.name}
        aria-readonly
        aria-rowcount={rowOffsets.length - 1}
        aria-colcount={columnOffsets.length - 1}
        data-grid-lines={sheet.showGridLines}
        style={{ width: ROW_HEADER_WIDTH + columnOffsets.at(-1)!, height: COLUMN_HEADER_HEIGHT + rowOffsets.at(-1)! }}
      >
        <div className={classes.columnBand} style={{ height: COLUMN_HEADER_HEIGHT }} aria-hidden>
          {columns.map((column) => {
            const start = columnOffsets[column - 1]!;
            return (
              <div key={column} style={{ left: ROW_HEADER_WIDTH + start, width: columnOffsets[column]! - start }}>
                {columnLabel(column)}
              </div>
            );
          })}
          <div className={classes.corner} style={{ width: ROW_HEADER_WIDTH }} />
        </div>
        <div className={classes.rowBand} style={{ width: ROW_HEADER_WIDTH }} aria-hidden>
          {rows.map((row) => (
            <div key={row} style={{ top: rowOffsets[row - 1], height: rowOffsets[row]! - rowOffsets[row - 1]! }}>
              {row}
            </div>
          ))}
        </div>
        <SelectedBlock
          grid={scroller}
          columnEnd={(column) => columnOffsets[Math.min(column, columnOffsets.length - 1)]!}
          rowEnd={(row) => rowOffsets[Math.min(row, rowOffsets.length - 1)]!}
          headers={{ width: ROW_HEADER_WIDTH, height: COLUMN_HEADER_HEIGHT }}
        />
        {drawnRows.map((row) => (
          <GridRow
            key={row}
            grid={grid}
            row={row}
            columns={columns}
            selectionEnds={ends.some((end) => end.row === row) ? ends : undefined}
          />
        ))}
        <Drawings grid={grid} onShapesFailure={onShapesFailure} />
      </div>
    </div>
  );
}

/** Lists what `GridRow` would draw. */
function* gridTexts({ sheet, rows }: GridModel): Iterable<GridText> {
  for (const { index: row, cells } of rows.values()) {
    const merges = sheet.merges.filter(({ top, bottom }) => top <= row && bottom >= row);
    for (const { column, text, number, alignRight } of cells) {
      const isCovered = merges.some(
        ({ top, left, right }) => left <= column && right >= column && (top !== row || left !== column),
      );
      if (text && !isCovered) yield { row, column, text, number, isText: !alignRight };
    }
  }
}

interface DrawingsProps extends Pick<WorksheetGridProps, 'onShapesFailure'> {
  grid: GridModel;
}

const Drawings = memo(function Drawings({ grid, onShapesFailure }: DrawingsProps) {
  const { sheet, rowOffsets, columnOffsets } = grid;
  if (sheet.images.length + sheet.charts.length === 0 && !sheet.shapes) return null;
  // A grid may contain only rows, so what floats over the cells gets a row of its own.
  return (
    <div role="row">
      <div className={classes.drawings} role="rowheader" aria-label="图片和图表">
        {sheet.images.map(({ id, source, alt, anchor }) => (
          <SheetPicture key={id} source={source} alt={alt} style={drawingStyle(anchor, rowOffsets, columnOffsets)} />
        ))}
        {sheet.charts.map((chart) => (
          <WorkbookChart key={chart.id} chart={chart} style={drawingStyle(chart.anchor, rowOffsets, columnOffsets)} />
        ))}
        {sheet.shapes && (
          <SheetShapes
            shapes={sheet.shapes}
            rowOffsets={rowOffsets}
            columnOffsets={columnOffsets}
            onFailure={onShapesFailure}
          />
        )}
      </div>
    </div>
  );
});

function SheetPicture({ source, alt, style }: { source: string; alt: string; style: CSSProperties }) {
  const shown = useDisplayablePicture(source)?.url;
  return shown && <img src={shown} alt={alt} style={style} />;
}
