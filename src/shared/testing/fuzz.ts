import fc from 'fast-check';
import { test } from 'vitest';
import type { Mutant } from './mutate.ts';

/** ZARN_FUZZ=20 makes twenty times as many runs, with a random seed. */
const FACTOR = Number(process.env.ZARN_FUZZ) || undefined;
/** Processor time for one input, so that a busy machine fails no test. */
const MAX_CPU_MS = 3000;

interface FuzzOptions {
  runs?: number;
  /** Whether the reader may fail with this error. By default it must not throw at all. */
  refuses?(error: unknown): boolean;
}

export const withCode = (pattern: RegExp) => (error: unknown) =>
  error instanceof Error && 'code' in error && pattern.test(String(error.code));

/** Declares a test that `read` returns or fails as expected, and in bounded time, for every mutated input. */
export function fuzz<T>(
  reader: string,
  inputs: fc.Arbitrary<Mutant<T>>,
  read: (input: T) => unknown,
  { runs = 200, refuses }: FuzzOptions = {},
): void {
  const check = async ({ input }: Mutant<T>) => {
    const before = process.cpuUsage();
    try {
      await read(input);
    } catch (error) {
      if (!refuses?.(error)) throw error;
    }
    const spent = process.cpuUsage(before).user / 1000;
    if (spent > MAX_CPU_MS) throw new Error(`Reading took ${Math.round(spent)} ms`);
  };
  test(`mutated ${reader} are read or refused`, { ...(FACTOR && { timeout: 0 }) }, async () => {
    const { failed, counterexample, errorInstance, seed, numRuns } = await fc.check(fc.asyncProperty(inputs, check), {
      numRuns: runs * (FACTOR ?? 1),
      // There are at most three changes, so shrinking would add little.
      endOnFailure: true,
      ...(!FACTOR && { seed: 1 }),
    });
    if (!failed) return;
    const changes = counterexample?.[0].changes.join('\n');
    throw new Error(`Run ${numRuns} of seed ${seed} failed:\n${changes}`, { cause: errorInstance });
  });
}
