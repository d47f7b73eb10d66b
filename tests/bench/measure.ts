import type { TestComputer } from '../support/application.ts';

/** One line of the table. */
export interface Row {
  what: string;
  unit: 'ms' | 'µs';
  /** What each run has measured. The table shows the medians. */
  figures: number[];
  /** The least that such a thing costs on this computer, measured in turn with the figures. */
  floor: string;
  floors: number[];
  /** What the figure must stay below: so many times its floor, or a limit of its own. */
  aim: { timesFloor: number } | { figure: number };
}

/** Finds a computer whose user is signed in and whose application is closed, and leaves it like that. */
export type Measure = (computer: TestComputer) => Promise<Row[]>;

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = Math.floor(sorted.length / 2);
  return sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}
