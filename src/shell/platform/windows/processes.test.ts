/*
 * Runs `killTree` on process 7 against a simulated process list and compares the ids that were
 * terminated. Each case gives ages instead of start times, since parentage depends on which
 * process is older.
 */
import { expect, test } from 'vitest';
import { killTree } from './processes.ts';

interface FakeProcess {
  pid: number;
  ppid: number;
  /** Relative to now. */
  age: number;
  hasWindow?: true;
}

// The core is at most a few seconds old in this test.
const HOUR = 3_600_000;

test.each<[string, FakeProcess[], number[]]>([
  [
    'children of children',
    [
      { pid: 7, ppid: 1, age: 9 },
      { pid: 9, ppid: 8, age: 5 },
      { pid: 8, ppid: 7, age: 6 },
    ],
    [7, 8, 9],
  ],
  [
    'orphans of an exited process',
    [
      { pid: 8, ppid: 7, age: 6 },
      { pid: 9, ppid: 8, age: 5 },
    ],
    [8, 9],
  ],
  ['no orphan from before this run', [{ pid: 8, ppid: 7, age: HOUR }], []],
  [
    'no child of an earlier process with the same id',
    [
      { pid: 7, ppid: 1, age: 5 },
      { pid: 8, ppid: 7, age: 9 },
    ],
    [7],
  ],
  [
    'a root with a window, but no program that was opened for the user',
    [
      { pid: 7, ppid: 1, age: 9, hasWindow: true },
      { pid: 8, ppid: 7, age: 5, hasWindow: true },
      { pid: 9, ppid: 8, age: 4 },
    ],
    [7],
  ],
])('killTree ends %s', async (_name, processes, expected) => {
  const ended: number[] = [];
  const now = Date.now();
  await killTree(7, {
    // Ended processes vanish from the list, as `killTree` reads it again in each round.
    list: () => processes.filter(({ pid }) => !ended.includes(pid)),
    listWindows: () => new Set(processes.filter(({ hasWindow }) => hasWindow).map(({ pid }) => pid)),
    open(pid) {
      const found = processes.find((each) => each.pid === pid);
      // Undefined for an unlisted id, such as the exited process 7 in the orphan cases.
      return (
        found && {
          createdAt: now - found.age,
          // A getter, because `killTree` keeps this object and asks again after `terminate`. A
          // fixed false would keep it looping until its timeout.
          get hasEnded() {
            return ended.includes(pid);
          },
          terminate: () => void ended.push(pid),
          close() {},
        }
      );
    },
  });
  // Sorted, because the order of termination doesn't matter here.
  expect(ended.toSorted((a, b) => a - b)).toEqual(expected);
});
