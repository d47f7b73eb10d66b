import type { TestComputer } from '../support/application.ts';

/** One row of the results table. */
export interface Row {
  what: string;
  unit: 'ms' | 'µs' | 'MB' | '%';
  /** One value per run. The table shows the median. */
  figures: number[];
  /** Describes the baseline: the minimum cost on this machine, measured alternately with the figures. */
  floor: string;
  floors: number[];
  /** Upper limit for the figure: a multiple of the floor or an absolute value. */
  aim: { timesFloor: number } | { figure: number };
}

/** Starts with the user signed in and the app closed, and must restore that state. */
export type Measure = (computer: TestComputer) => Promise<Row[]>;

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = Math.floor(sorted.length / 2);
  return sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}
