/*
 * Applies a sheet's conditional formats to its preview rows. Each format's ranges become one list
 * of cells with their content, which all of its rules share. The rules then run from the highest
 * priority number to the lowest, and each lays its CSS over the style id that the cell has by
 * then. Properties that a stronger rule does not set therefore remain from weaker ones.
 */
import { type CellRange, parseCellRange } from '#shared/workbook/address';
import { cellValue } from '#shared/workbook/drawings/series';
import { type CellStyle, type ConditionalRule, type Worksheet, findCell } from '#shared/workbook/model';
import type { PreviewCell, PreviewRow } from '#shared/workbook/preview-model';
import { interpolateColor, resolveColor } from './colors.ts';
import { matchesConditionalRule, resolveConditionalFormula } from './conditional-rules.ts';
import type { ParseContext } from './context.ts';
import { styleToCss } from './styles.ts';

/**
 * `cell` is the object from `rows` itself, so a new style id on it shows in the preview.
 */
interface RuleCell {
  cell: PreviewCell;
  /** As the rules compare it: m² is "m2". */
  text: string;
  /**
   * Undefined if the content does not convert to a finite number. Scales and bars skip such cells.
   */
  value: number | undefined;
}

const DEFAULT_BAR_COLOR = '#638EC6';
const NEGATIVE_BAR_COLOR = '#FF0000';

/** Changes the style ids of the cells in `rows`, which must be sorted. Of several rules that match, the first wins. */
export function applyConditionalFormats(context: ParseContext, sheet: Worksheet, rows: PreviewRow[]): void {
  const applications = sheet.conditionalFormats.flatMap(({ ref, rules }) => {
    const cells = readRanges(ref)
      .flatMap((range) => cellsInside(rows, range))
      .map((cell) => {
        const content = cellValue(findCell(sheet, cell.row, cell.column));
        const value = Number(content);
        const text = typeof content === 'string' ? content : cell.text;
        return { cell, text, value: Number.isFinite(value) ? value : undefined };
      });
    return rules.map((rule) => ({ rule, cells }));
  });
  // A later one overrides what an earlier one has set.
  for (const { rule, cells } of applications.toSorted((a, b) => b.rule.priority - a.rule.priority)) {
    // Caught for each rule, so that one failure does not stop the rest. Cells the failed rule had
    // already styled stay styled.
    try {
      if (rule.type === 'colorScale') applyColorScale(context, rule, cells);
      else if (rule.type === 'dataBar') applyDataBar(context, rule, cells);
      else applyRuleStyle(context, sheet, rule, cells);
    } catch (error) {
      console.warn('[spreadsheet-preview] 条件格式规则应用失败，跳过该规则', error);
    }
  }
}

/**
 * A reference can list several ranges with spaces between them, as "A1:B5 D1:D5". One that cannot
 * be parsed is left out and the others still count.
 */
function readRanges(reference: string): CellRange[] {
  return (reference.match(/\S+/g) ?? []).flatMap((text) => {
    try {
      return parseCellRange(text);
    } catch (error) {
      console.warn('[spreadsheet-preview] 条件格式引用无法解析，跳过该范围', text, error);
      return [];
    }
  });
}

/**
 * The bounds are inclusive. Positions that have no cell in `rows` get no formatting.
 */
function cellsInside(rows: PreviewRow[], { top, left, bottom, right }: CellRange): PreviewCell[] {
  return rows
    .filter(({ index }) => index >= top && index <= bottom)
    .flatMap(({ cells }) => cells.filter(({ column }) => column >= left && column <= right));
}

function applyRuleStyle(context: ParseContext, sheet: Worksheet, rule: ConditionalRule, cells: RuleCell[]): void {
  if (!rule.style) return;
  // The CSS and the criteria are worked out once for the rule, before the loop over its cells.
  const css = styleToCss({ ...rule.style, fill: ruleFill(rule.style.fill) }, context.palette);
  const criteria = rule.formulae.map((formula) => resolveConditionalFormula(formula, sheet));
  for (const { cell, text, value } of cells) {
    if (!matchesConditionalRule(rule, text, value, criteria)) continue;
    cell.styleId = context.registry.overlay(cell.styleId, css);
  }
}

/** A rule stores the colour of a solid fill as the background, where a cell stores it as the foreground. */
function ruleFill(fill: CellStyle['fill']): CellStyle['fill'] {
  // A missing pattern counts as solid. Gradients and other patterns pass through unchanged.
  if (fill?.type !== 'pattern' || (fill.pattern ?? 'solid') !== 'solid') return fill;
  return { type: 'pattern', pattern: 'solid', fgColor: fill.bgColor ?? fill.fgColor };
}

/**
 * Without any numbers this gives Infinity and -Infinity. Reducing avoids spreading a large range
 * into the arguments of one call, which can overflow the stack.
 */
function extremes(cells: RuleCell[]): { min: number; max: number } {
  const numbers = cells.flatMap(({ value }) => value ?? []);
  return {
    min: numbers.reduce((a, b) => Math.min(a, b), Infinity),
    max: numbers.reduce((a, b) => Math.max(a, b), -Infinity),
  };
}

function applyColorScale({ palette, registry }: ParseContext, rule: ConditionalRule, cells: RuleCell[]): void {
  // Colours that cannot be resolved drop out, and the rest are spaced evenly. A scale needs at
  // least two.
  const colors = rule.colors.flatMap((color) => resolveColor(color, palette) ?? []);
  if (colors.length < 2) return;
  const { min, max } = extremes(cells);
  for (const { cell, value } of cells) {
    if (value === undefined) continue;
    // For values from 10 to 30, 20 gives a ratio of 0.5. If all values are equal, the division
    // would be 0 / 0, so they get the middle.
    const backgroundColor = interpolateColor(colors, max === min ? 0.5 : (value - min) / (max - min));
    cell.styleId = registry.overlay(cell.styleId, { backgroundColor });
  }
}

/** Negative values have their bars left of the place of 0, in red. */
function applyDataBar({ palette, registry }: ParseContext, rule: ConditionalRule, cells: RuleCell[]): void {
  const color = resolveColor(rule.colors[0], palette) ?? DEFAULT_BAR_COLOR;
  const { min, max } = extremes(cells);
  const [from, to] = [0, 1].map((index) => {
    const limit = rule.cfvo[index];
    // Only fixed numbers are taken from the rule. Other kinds of limits fall back to the range of
    // the data.
    return limit?.type === 'num' ? limit.value : undefined;
  });
  // The default limits include 0, so -20 and 30 give a range from -20 to 30 with 0 at 40%. `start
  // + 1` keeps the range from being empty if all values are 0.
  const start = from ?? Math.min(0, min);
  const end = to ?? Math.max(0, start + 1, max);
  const percentOf = (value: number) => Math.min(100, Math.max(0, ((value - start) / (end - start)) * 100));
  const zero = end > start ? percentOf(0) : 0;
  for (const { cell, value } of cells) {
    if (value === undefined) continue;
    // The range can only be empty or reversed if the rule fixes its end. Each bar is then full.
    const percent = end > start ? percentOf(value) : 100;
    const [left, right] = [Math.min(zero, percent), Math.max(zero, percent)];
    // In the range from -20 to 30, a 10 fills 40% to 60%. Two positions for each colour make hard
    // edges instead of a fade.
    const gap = left > 0 ? `transparent 0 ${left}%, ` : '';
    const bar = `${value < 0 ? NEGATIVE_BAR_COLOR : color} ${left > 0 ? `${left}%` : 0} ${right}%`;
    const backgroundImage = `linear-gradient(to right, ${gap}${bar}, transparent ${right}% 100%)`;
    cell.styleId = registry.overlay(cell.styleId, { backgroundImage });
  }
}
