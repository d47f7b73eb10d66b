import type { Alignment, Border, Borders, Fill, Font, Style } from 'exceljs';
import {
  BASELINES,
  BORDER_SIDES,
  BORDER_STYLES,
  DOUBLE_UNDERLINE,
  type GridBorderSide,
  type GridStyle,
  HORIZONTAL,
  VERTICAL,
  WRAP,
} from '#shared/workbook/grid/records';
import { toArgb } from '../stored-values.ts';

const BLACK = 'FF000000';

export function styleConvert(style: GridStyle): Partial<Style> {
  return {
    fill: fillConvert(style),
    font: fontConvert(style),
    alignment: alignmentConvert(style),
    border: borderConvert(style),
    numFmt: style.n?.pattern,
  };
}

function fillConvert({ bg }: GridStyle): Fill | undefined {
  const argb = toArgb(bg);
  return argb ? { type: 'pattern', pattern: 'solid', fgColor: { argb } } : undefined;
}

export function fontConvert({ ff, fs, cl, bl, it, ul, st, va }: GridStyle): Partial<Font> {
  return {
    name: ff || '微软雅黑',
    family: 1,
    size: fs ?? 10,
    color: { argb: toArgb(cl) ?? BLACK },
    bold: Boolean(bl),
    italic: Boolean(it),
    underline: ul?.s && ul.t === DOUBLE_UNDERLINE ? 'double' : Boolean(ul?.s),
    strike: Boolean(st?.s),
    vertAlign: BASELINES[va ?? 0],
  };
}

function alignmentConvert({ ht, vt, tb, stf, tr }: GridStyle): Partial<Alignment> {
  const vertical = VERTICAL[vt ?? 0];
  return {
    horizontal: HORIZONTAL[ht ?? 0],
    vertical: vertical === 'center' ? 'middle' : vertical,
    wrapText: tb === WRAP,
    shrinkToFit: Boolean(stf),
    textRotation: tr?.v ? 'vertical' : -(tr?.a ?? 0),
  };
}

function borderConvert({ bd }: GridStyle): Partial<Borders> {
  const side = (line: GridBorderSide | null | undefined): Border | undefined =>
    line?.s ? { style: BORDER_STYLES[line.s] ?? 'thin', color: { argb: toArgb(line.cl) ?? BLACK } } : undefined;
  const sides = Object.entries(BORDER_SIDES).map(
    ([key, name]) => [name, side(bd?.[key as keyof typeof BORDER_SIDES])] as const,
  );
  const diagonal = side(bd?.tl_br ?? bd?.bl_tr);
  return {
    ...Object.fromEntries(sides),
    diagonal: diagonal && { ...diagonal, down: Boolean(bd?.tl_br), up: Boolean(bd?.bl_tr) },
  };
}
