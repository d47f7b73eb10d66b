import { matchCellAddress } from '#shared/workbook/address';

/**
 * An `EditorElementRef` names an element of an open document, such as "docv3:s:Sheet1!B7". It starts with the
 * document version at the time of picking, so that a reference from before a reload can be refused.
 */

/** Counted from 1. */
export interface TableCellPosition {
  row: number;
  col: number;
}

type ElementAddress =
  | { kind: 'word-paragraph'; paraId: string; textHash: string }
  | { kind: 'word-range'; paraId: string; textHash: string; start: number; end: number }
  | { kind: 'word-ordinal'; page: number; ordinal: number; textHash: string }
  | { kind: 'sheet-cell'; sheet: string; a1: string }
  | { kind: 'ppt-element'; slide: number; elementId: string; cell?: TableCellPosition };

export type EditorElementRef = ElementAddress & { docVersion: number };

const isPositive = (...numbers: number[]) => numbers.every((number) => Number.isFinite(number) && number >= 1);

const FORMS: [RegExp, (groups: string[]) => ElementAddress | false][] = [
  [/^p:([^:]+):([\da-fA-F]{0,8})$/, ([paraId = '', textHash = '']) => ({ kind: 'word-paragraph', paraId, textHash })],
  [
    /^r:([^:]+):([\da-fA-F]{0,8}):(\d+):(\d+)$/,
    ([paraId = '', textHash = '', first, last]) => {
      const [start, end] = [Number(first), Number(last)];
      return isPositive(end) && end > start && { kind: 'word-range', paraId, textHash, start, end };
    },
  ],
  [
    /^o:(\d+):(\d+):([\da-fA-F]{0,8})$/,
    ([pageText, ordinalText, textHash = '']) => {
      const [page, ordinal] = [Number(pageText), Number(ordinalText)];
      return isPositive(page, ordinal) && { kind: 'word-ordinal', page, ordinal, textHash };
    },
  ],
  [
    /^s:([^!]+)!([a-zA-Z]{1,3}[1-9]\d*)$/,
    ([sheet = '', a1 = '']) => ({ kind: 'sheet-cell', sheet: decodeSheetName(sheet), a1: a1.toUpperCase() }),
  ],
  [
    /^ps:(\d+):(.+?)(?::r(\d+)c(\d+))?$/,
    ([slideText, elementId = '', rowText, colText]) => {
      const [slide, row, col] = [Number(slideText), Number(rowText), Number(colText)];
      const cell = isPositive(row, col) && { cell: { row, col } };
      return isPositive(slide) && { kind: 'ppt-element', slide, elementId, ...cell };
    },
  ],
];

export function parseEditorElementRef(ref: string): EditorElementRef | undefined {
  const [, version, rest = ''] = /^docv(\d+):(.+)$/s.exec(ref) ?? [];
  const docVersion = Number(version);
  if (!isPositive(docVersion)) return undefined;
  for (const [pattern, read] of FORMS) {
    const match = pattern.exec(rest);
    if (!match) continue;
    const address = read(match.slice(1));
    return address ? { ...address, docVersion } : undefined;
  }
  return undefined;
}

/** `text` is the selected text; `start` and `end` are offsets into the paragraph's plain text. */
export function buildWordRangeRef(
  docVersion: number,
  paraId: string,
  text: string,
  start: number,
  end: number,
): string {
  return `docv${docVersion}:r:${paraId}:${digestOf(text)}:${start}:${end}`;
}

export function buildSheetCellRef(docVersion: number, sheetName: string, a1: string): string {
  return `docv${docVersion}:s:${encodeSheetName(sheetName)}!${a1}`;
}

export function buildPptElementRef(
  docVersion: number,
  slide: number,
  elementId: string,
  cell?: TableCellPosition,
): string {
  return `docv${docVersion}:ps:${slide}:${elementId}${cell ? `:r${cell.row}c${cell.col}` : ''}`;
}

/** The row and column are counted from 0. */
export function a1ToRowColumn(a1: string): { row: number; column: number } | undefined {
  const address = /^[a-z]{1,3}[1-9]\d*$/i.test(a1) ? matchCellAddress(a1) : undefined;
  return address && { row: address.row - 1, column: address.column - 1 };
}

/** Escapes the separator and what a command line would trip over. Chinese names stay readable for the agent. */
function encodeSheetName(name: string): string {
  return name.replace(
    /[%!`'"$ \t\r\n()&;<>|{},^#]/g,
    (character) => `%${character.charCodeAt(0).toString(16).padStart(2, '0')}`,
  );
}

function decodeSheetName(encoded: string): string {
  return encoded.replace(/%([0-7][\da-f])/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)));
}

/** 32-bit FNV-1a. */
function digestOf(text: string): string {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return (hash >>> 0).toString(16);
}
