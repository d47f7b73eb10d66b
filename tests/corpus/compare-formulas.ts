/*
 * Checks the app's formula engine against the results that other programs stored in real
 * workbooks. Files go one at a time to a worker thread, and the formulas it returns are counted
 * per file, per function and in total. A file that fails or takes too long costs only its own
 * thread, and the run goes on with the next file.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { Worker } from 'node:worker_threads';
import { build } from 'esbuild';
import type { CellValue } from '#shared/workbook/model';
import type { ComputedFormula } from './compute-workbook.ts';

const MAX_MS = 60_000;
/** Programs approximate the results of IRR and the like. */
const RELATIVE_TOLERANCE = 1e-7;

/** Prints the formulas whose results differ from those that the files store. Returns the number of failed files. */
export async function compareFormulas(folder: string, names: string[]): Promise<number> {
  const program = await buildThread();
  const byFunction = new Map<string, Tally>();
  const total = new Tally('all formulas');
  let faults = 0;
  let thread: Worker | undefined;
  for (const name of names) {
    // The thread serves many files and is replaced only after a failure. eval is set because
    // program is source text and not a path.
    thread ??= new Worker(program, { eval: true });
    thread.postMessage(join(folder, name));
    try {
      // once also rejects if the thread raises an error, so a crash and a timeout end in the same
      // catch.
      const [formulas] = await once(thread, 'message', { signal: AbortSignal.timeout(MAX_MS) });
      const file = new Tally(name);
      for (const { cell, formula, stored, computed } of formulas as ComputedFormula[]) {
        // A formula counts for each function it uses: IF(SUM(A1:A3)>0,1,0) goes to both IF and
        // SUM.
        const tallies = functionsOf(formula).map((each) => byFunction.get(each) ?? new Tally(each));
        for (const tally of tallies) byFunction.set(tally.name, tally);
        const isRight = isSame(stored, computed);
        for (const tally of [total, file, ...tallies]) tally.add(isRight);
        if (!isRight) console.log(`${cell}  =${formula}  ${JSON.stringify(computed)} for ${JSON.stringify(stored)}`);
      }
      console.log(`${file}\n`);
    } catch (error) {
      console.log(`FAILED  ${name}  ${String(error)}\n`);
      faults += 1;
      // A thread left running could still answer late, and its message would be taken for the
      // results of the next file.
      await thread.terminate();
      thread = undefined;
    }
  }
  await thread?.terminate();
  const wrong = [...byFunction.values()].filter((tally) => tally.wrong > 0).toSorted((a, b) => b.wrong - a.wrong);
  console.log([...wrong, '', total].join('\n'));
  return faults;
}

class Tally {
  private right = 0;
  wrong = 0;

  constructor(readonly name: string) {}

  add(isRight: boolean): void {
    if (isRight) this.right += 1;
    else this.wrong += 1;
  }

  toString(): string {
    const count = this.right + this.wrong;
    const percent = count ? (100 * this.right) / count : 100;
    return `${percent.toFixed(1).padStart(5)} %  ${this.right} of ${count}  ${this.name}`;
  }
}

function isSame(stored: CellValue, computed: CellValue | undefined): boolean {
  if (typeof stored !== 'number' || typeof computed !== 'number') return isDeepStrictEqual(stored, computed);
  // For 1000 a difference up to 0.0001 passes. Against a stored 0 only an exact 0 does, as the
  // tolerance shrinks with the values.
  return Math.abs(stored - computed) <= RELATIVE_TOLERANCE * Math.max(Math.abs(stored), Math.abs(computed));
}

/**
 * Strings are cut out first, so that "SUM(" inside a text is not counted. The file format's
 * prefixes go too, which turns _xlfn._xlws.FILTER into FILTER.
 */
const functionsOf = (formula: string) => [
  ...new Set(
    Array.from(formula.replace(/"[^"]*"/g, '').matchAll(/([\w.]+)\(/g), ([, name]) =>
      name!.replace(/^_xlfn\.(?:_xlws\.)?/i, '').toUpperCase(),
    ),
  ),
];

/** A single formula may take for ever, and a thread can be stopped then. */
async function buildThread(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: ['tests/corpus/compute-workbook.ts'],
    bundle: true,
    write: false,
    platform: 'node',
    logLevel: 'warning',
  });
  return outputFiles[0]!.text;
}
