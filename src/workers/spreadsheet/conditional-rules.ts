import { matchCellAddress } from '#shared/workbook/address';
import { chartCellValue } from '#shared/workbook/drawings/series';
import { type ConditionalRule, type Workbook, type Worksheet, findCell } from '#shared/workbook/model';

const KNOWN_RULES = new Set('colorScale dataBar cellIs containsText notContainsText beginsWith endsWith'.split(' '));

/** Whether a rule has no effect here, such as one with a formula or icons. */
export const hasUnknownRules = ({ conditionalFormats }: Worksheet): boolean =>
  conditionalFormats.some(({ rules }) =>
    rules.some(({ type, style }) => type === 'iconSet' || (style && !KNOWN_RULES.has(type))),
  );

export type Criterion = number | string | undefined;

/** Understands a number, a quoted text and a reference to a cell of the same sheet. */
export function resolveConditionalFormula(formula: string, sheet: Worksheet, workbook: Workbook): Criterion {
  const text = formula.trim().replace(/^=/, '');
  if (/^-?(?:\d+(?:\.\d+)?|\.\d+)$/.test(text)) return Number(text);
  const address = matchCellAddress(text);
  if (address) return chartCellValue(findCell(sheet, address.row, address.column), { workbook });
  return /^"((?:[^"]|"")*)"$/.exec(text)?.[1]?.replaceAll('""', '"');
}

/** `criteria` are the rule's resolved formulas. */
export function matchesConditionalRule(
  rule: ConditionalRule,
  text: string,
  value: number | undefined,
  [first, second]: Criterion[],
): boolean {
  if (rule.type === 'cellIs') {
    return first !== undefined && value !== undefined && compare(rule.operator, value, Number(first), second);
  }
  const needle = rule.text ?? String(first ?? '');
  if (!needle) return false;
  switch (rule.type) {
    case 'containsText':
      return text.includes(needle);
    case 'notContainsText':
      return !text.includes(needle);
    case 'beginsWith':
      return text.startsWith(needle);
    case 'endsWith':
      return text.endsWith(needle);
    default:
      return false;
  }
}

function compare(operator: string | undefined, value: number, first: number, second: Criterion): boolean {
  switch (operator) {
    case 'between':
      return value >= first && value <= Number(second);
    case 'notBetween':
      return second !== undefined && (value < first || value > Number(second));
    case 'equal':
      return value === first;
    case 'notEqual':
      return value !== first;
    case 'greaterThan':
      return value > first;
    case 'greaterThanOrEqual':
      return value >= first;
    case 'lessThan':
      return value < first;
    case 'lessThanOrEqual':
      return value <= first;
    default:
      return false;
  }
}
