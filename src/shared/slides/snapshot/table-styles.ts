/*
 * Flattens the cells of an editor table into records with every field filled in, so that plain
 * comparison finds what changed. snapshotTableStyles makes the records, from which come a
 * fingerprint of the whole table and a patch for each changed cell. Texts are compared separately
 * from styles, and both comparisons give up when the table's size differs.
 */
import { cssColorToHex } from '../colors.ts';
import type { EditorCell } from '../model.ts';

export interface TableCellStyle {
  text: string;
  color: string;
  fontName: string;
  fill: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  fontSize: string;
  align: string;
}

/** Rows and columns count from 0. */
export type TableCellStylePatch = { row: number; col: number } & Partial<Omit<TableCellStyle, 'text'>>;

/** Rows and columns count from 0. */
export interface TableCellText {
  row: number;
  col: number;
  text: string;
}

/**
 * Leaves out `text`, so typing in a cell changes neither the fingerprint nor the style patches.
 * The fingerprint holds bare values in this order.
 */
const FIELDS = ['color', 'fontName', 'fill', 'bold', 'italic', 'underline', 'strike', 'fontSize', 'align'] as const;
/**
 * An empty string means that the cell sets no color of its own, which differs from an explicit
 * black.
 */
const optionalHex = (color: string | undefined) => (color?.trim() ? cssColorToHex(color) : '');

export function snapshotTableStyles(data: EditorCell[][]): TableCellStyle[][] {
  return data.map((row) =>
    row.map(({ text, style = {} }) => ({
      text,
      color: optionalHex(style.color),
      fontName: style.fontname ?? '',
      fill: optionalHex(style.backcolor),
      bold: style.bold === true,
      italic: style.em === true,
      underline: style.underline === true,
      strike: style.strikethrough === true,
      fontSize: style.fontsize ?? '',
      align: ['center', 'right', 'left'].includes(style.align ?? '') ? style.align! : '',
    })),
  );
}

export function tableStyleFingerprint(styles: TableCellStyle[][]): string {
  return JSON.stringify(styles.map((row) => row.map((cell) => FIELDS.map((field) => cell[field]))));
}

/**
 * The row count is compared first, so before[row] exists for each row whose length is then
 * checked.
 */
const isSameSize = (before: unknown[][], after: unknown[][]) =>
  before.length === after.length && after.every(({ length }, row) => length === before[row]!.length);

/** Returns null if rows or columns were added or removed. */
export function diffTableTexts(before: string[][], after: string[][]): TableCellText[] | null {
  if (!isSameSize(before, after)) return null;
  return after.flatMap((texts, row) =>
    texts.flatMap((text, col) => (text === before[row]![col] ? [] : { row, col, text })),
  );
}

/** Returns null if rows or columns were added or removed. */
export function diffTableStyles(before: TableCellStyle[][], after: TableCellStyle[][]): TableCellStylePatch[] | null {
  if (!isSameSize(before, after)) return null;
  return after.flatMap((cells, row) =>
    cells.flatMap((cell, col) => {
      const changed = FIELDS.filter((field) => cell[field] !== before[row]![col]![field]);
      // A cell at row 1, column 2 that turns bold gives { row: 1, col: 2, bold: true }. A cleared
      // setting arrives as '' or false, not as an absent field.
      return changed.length > 0
        ? { row, col, ...Object.fromEntries(changed.map((field) => [field, cell[field]])) }
        : [];
    }),
  );
}
