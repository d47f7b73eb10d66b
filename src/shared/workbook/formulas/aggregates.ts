// Functions of many numbers.
import FormulaParser from 'fast-formula-parser';
import { broadcast } from './arrays.ts';

export type SheetFunction = (...args: unknown[]) => unknown;

const { FormulaError } = FormulaParser;

/** The parser passes an argument as an object that says where its value comes from. */
export function unwrapFormulaArgument(argument: unknown): unknown {
  return typeof argument === 'object' && argument !== null && 'value' in argument ? argument.value : argument;
}

export const numbersOf = (values: unknown[]) => values.filter((value) => typeof value === 'number');
export const sum = (values: unknown[]) => numbersOf(values).reduce((total, value) => total + value, 0);
export const average = (values: unknown[]) =>
  numbersOf(values).length > 0 ? sum(values) / numbersOf(values).length : new FormulaError('#DIV/0!');

export const largest = (values: unknown[]) =>
  numbersOf(values).reduce((a, b) => Math.max(a, b), numbersOf(values)[0] ?? 0);
export const smallest = (values: unknown[]) =>
  numbersOf(values).reduce((a, b) => Math.min(a, b), numbersOf(values)[0] ?? 0);

/** Lets an error among the values be the result. */
export const summarizing = (summarize: (values: unknown[]) => unknown) => (values: unknown[]) =>
  values.find((value) => value instanceof Error) ?? summarize(values);

/** Texts and truth values count only if the formula itself contains them, not if a cell does. */
export function countedValues(args: unknown[]): unknown[] {
  return args.flatMap((argument) => {
    const { isRangeRef, isCellRef } = Object(argument) as { isRangeRef?: boolean; isCellRef?: boolean };
    const values = [unwrapFormulaArgument(argument)].flat(2);
    const isLiteral = !isRangeRef && !isCellRef && values.length === 1;
    return isLiteral && values[0] !== '' && !(values[0] instanceof Error) && Number.isFinite(Number(values[0]))
      ? Number(values[0])
      : values.filter((value) => typeof value === 'number' || value instanceof Error);
  });
}

export const NO_VALUES = new FormulaError('#DIV/0!');

/** Wraps a function of many numbers. */
export const ofNumbers =
  (fn: (numbers: number[]) => unknown, least = 0): SheetFunction =>
  (...args) => {
    const values = countedValues(args);
    const failure = values.find((value) => value instanceof Error);
    return failure ?? (values.length < least ? NO_VALUES : fn(values as number[]));
  };

/** `direction` is -1 for the largest values. */
export const ranked =
  (direction: 1 | -1): SheetFunction =>
  (values, ranks) => {
    const sorted = numbersOf([values].flat(3)).toSorted((a, b) => (a - b) * direction);
    const errorCode = new FormulaError('#NUM!');
    return broadcast([ranks], errorCode, (rank) => sorted[Math.ceil(Number(rank)) - 1] ?? errorCode);
  };

/** A text counts as 0. */
export function sumOfProducts(...factors: unknown[]): unknown {
  const products = broadcast(factors, new FormulaError('#VALUE!'), (...elements) => {
    const failure = elements.find((element) => element instanceof Error);
    return failure ?? elements.reduce((product: number, each) => product * (typeof each === 'number' ? each : 0), 1);
  });
  return summarizing(sum)([products].flat(3));
}
