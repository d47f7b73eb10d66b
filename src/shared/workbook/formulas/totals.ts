// Totals that can leave out hidden rows, errors, and other such totals.
import FormulaParser, { type Context } from 'fast-formula-parser';
import { type Workbook, findCell, findWorksheet } from '../model.ts';
import type { SheetFunction } from './aggregates.ts';
import { isMatrix } from './arrays.ts';
import { isReference, rangeOf } from './references.ts';

/** By their numbers, from 1. Those from `LARGE` on take a second argument. */
const SUMMARIES = `AVERAGE COUNT COUNTA MAX MIN PRODUCT STDEV.S STDEV.P SUM VAR.S VAR.P MEDIAN MODE.SNGL LARGE SMALL
  PERCENTILE.INC QUARTILE.INC PERCENTILE.EXC QUARTILE.EXC`.split(/\s+/);
const FIRST_RANKED = SUMMARIES.indexOf('LARGE') + 1;
const TOTAL = /\b(?:SUBTOTAL|AGGREGATE)\(/i;

interface LeftOut {
  hidden: 'all' | 'filtered' | 'none';
  totals: boolean;
  errors: boolean;
}

export function createTotals(functions: Record<string, SheetFunction>, workbook: Workbook) {
  function valuesOf(context: Context, argument: unknown, { hidden, totals, errors }: LeftOut): unknown[] {
    const values = context.retrieveRef(argument);
    let lines = isMatrix(values) ? values : [[values]];
    const sheet = isReference(argument) && findWorksheet(workbook, argument.ref.sheet ?? context.position.sheet);
    if (sheet) {
      const { top, left } = rangeOf(argument);
      const isHidden = (row: number) =>
        (hidden === 'all' || (hidden === 'filtered' && sheet.isFiltered)) && sheet.rows.get(row)?.hidden;
      const isTotal = (row: number, column: number) => TOTAL.test(findCell(sheet, row, column)?.formula ?? '');
      lines = lines.map((line, y) =>
        isHidden(top + y) ? [] : line.filter((_, x) => !totals || !isTotal(top + y, left + x)),
      );
    }
    return lines.flat().filter((value) => !errors || !(value instanceof Error));
  }

  function summarize(context: Context, number: number, leftOut: LeftOut, args: unknown[]): unknown {
    const summary = functions[SUMMARIES[number - 1] ?? ''];
    if (!summary) return new FormulaParser.FormulaError('#VALUE!');
    const [ranges, rest] = number < FIRST_RANKED ? [args, []] : [args.slice(0, 1), args.slice(1)];
    const values = ranges.flatMap((range) => valuesOf(context, range, leftOut));
    return summary(
      { value: [values], isRangeRef: true },
      ...rest.map((value) => ({ value: context.retrieveRef(value) })),
    );
  }

  return {
    SUBTOTAL(context: Context, kind: unknown, ...ranges: unknown[]): unknown {
      const number = Number(context.retrieveRef(kind));
      const hidden = number > 100 ? 'all' : 'filtered';
      return summarize(context, number % 100, { hidden, totals: true, errors: false }, ranges);
    },
    AGGREGATE(context: Context, kind: unknown, choice: unknown, ...args: unknown[]): unknown {
      const option = Number(context.retrieveRef(choice));
      const leftOut = { hidden: option % 2 ? 'all' : 'none', totals: option < 4, errors: option % 4 > 1 } as const;
      return summarize(context, Number(context.retrieveRef(kind)), leftOut, args);
    },
  };
}
