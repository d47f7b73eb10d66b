/*
 * Decides whether a cell meets a conditional rule, and whether a sheet has rules that have no
 * effect here. `resolveConditionalFormula` turns each formula into a criterion, and
 * `matchesConditionalRule` compares the cell with the list of them. `isKnown` accepts the same
 * three forms of formula for comparisons, so a new form has to be added in both places.
 */
import { matchCellAddress } from '#shared/workbook/address';
import { cellValue } from '#shared/workbook/drawings/series';
import { type ConditionalRule, type Worksheet, findCell } from '#shared/workbook/model';

const KNOWN_RULES = new Set('colorScale dataBar cellIs containsText notContainsText beginsWith endsWith'.split(' '));

const NUMBER = /^-?(?:\d+(?:\.\d+)?|\.\d+)$/;
/**
 * Quotes inside the text are doubled, as in "say ""hi""", and are made single again when the
 * formula is resolved.
 */
const TEXT = /^"((?:[^"]|"")*)"$/;
const withoutEquals = (formula: string) => formula.trim().replace(/^=/, '');

/** Whether a rule has no effect here, such as one with icons or a comparison with TODAY(). */
export const hasUnknownRules = ({ conditionalFormats }: Worksheet): boolean =>
  conditionalFormats.some(({ rules }) =>
    rules.some(
      ({ type, style, formulae }) => type === 'iconSet' || (style && !isKnown(type, formulae.map(withoutEquals))),
    ),
  );

const isKnown = (type: string, criteria: string[]) =>
  KNOWN_RULES.has(type) &&
  (type !== 'cellIs' || criteria.every((text) => NUMBER.test(text) || TEXT.test(text) || matchCellAddress(text)));

export type Criterion = number | string | undefined;

/** Understands a number, a quoted text and a reference to a cell of the same sheet. */
export function resolveConditionalFormula(formula: string, sheet: Worksheet): Criterion {
  const text = withoutEquals(formula);
  if (NUMBER.test(text)) return Number(text);
  const address = matchCellAddress(text);
  if (address) return cellValue(findCell(sheet, address.row, address.column));
  // Any other formula gives undefined, and a comparison whose first criterion is undefined matches
  // nothing.
  return TEXT.exec(text)?.[1]?.replaceAll('""', '"');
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
  // Every text contains, starts and ends with an empty one, so without this the rule would match
  // all cells.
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
      // Both bounds belong to the range. A missing second one becomes NaN, which makes the
      // comparison false.
      return value >= first && value <= Number(second);
    case 'notBetween':
      // Needs its own check for a missing bound, since `value < first` alone could still match.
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
