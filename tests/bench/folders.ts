/*
 * Compares the application's folder listing and file search with the `find` command on the same
 * tree. The tree is registered as a workspace, each run times the four operations one after
 * another, and the workspace is removed before the application closes. Application calls are timed
 * inside the page, so the trip from this process to the page isn't counted.
 */
import { execFile } from 'node:child_process';
import { basename } from 'node:path';
import { promisify } from 'node:util';
import type { TestComputer } from '../support/application.ts';
import { openFileTree } from './file-tree.ts';
import type { Row } from './measure.ts';
import { openApplication } from './windows.ts';

const RUNS = 9;
/**
 * Reports are numbered up to 189999, so this matches 77, 770 to 779, 7700 to 7799 and 77000 to
 * 77999: 1,111 files, well above the minimum that `timeOf` demands.
 */
const SEARCHED = '报告 77';

/** Measures listing and searching a workspace of 200,000 files. */
export async function measureFolders(computer: TestComputer): Promise<Row[]> {
  const { root, pictures } = await openFileTree(computer);
  const { page, close } = await openApplication(computer);
  // The id is stored on `window` because the later page scripts refer to it as plain
  // `workspaceId`.
  await page.evaluate(
    `zarn.workspaces.create('files', ${JSON.stringify(root)}).then(({ id }) => { window.workspaceId = id; })`,
  );
  // Throws on a failed call or fewer than 100 entries, so an empty or broken answer can't count as
  // a fast one.
  const timeOf = (call: string) =>
    page.evaluate<number>(`(async () => {
      const startedAt = performance.now();
      const found = await zarn.workspaces.${call};
      if (!found.ok || found.entries.length < 100) throw new Error(JSON.stringify(found));
      return performance.now() - startedAt;
    })()`);

  const lists: number[] = [];
  const listFloors: number[] = [];
  const searches: number[] = [];
  const searchFloors: number[] = [];
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    const times = [
      await timeOfFind(pictures, '-maxdepth', '1', '-type', 'f'),
      await timeOf(`listDirectory({ workspaceId, relativePath: '${basename(pictures)}' })`),
      await timeOfFind(root, '-type', 'f', '-iname', `*${SEARCHED}*`),
      await timeOf(`searchFiles({ workspaceId, query: '${SEARCHED}' })`),
    ];
    if (run === 0) continue;
    // Relies on `times` having the same order as this list of series: each floor directly before
    // its figure.
    [listFloors, lists, searchFloors, searches].forEach((series, index) => series.push(times[index]!));
  }
  // Otherwise the tasks of the following benchmarks would be created in it.
  await page.evaluate('zarn.workspaces.remove(window.workspaceId)');
  await close();
  return [
    {
      what: 'Opening a folder of 10,000 files',
      unit: 'ms',
      figures: lists,
      floor: 'find in it',
      floors: listFloors,
      aim: { timesFloor: 8 },
    },
    {
      what: 'Searching 200,000 files',
      unit: 'ms',
      figures: searches,
      floor: 'find over them',
      floors: searchFloors,
      aim: { timesFloor: 3 },
    },
  ];
}

const run = promisify(execFile);

async function timeOfFind(folder: string, ...conditions: string[]): Promise<number> {
  const startedAt = performance.now();
  // `execFile` kills the command when its output exceeds the buffer limit, and thousands of paths
  // can pass the default. No shell is involved, so `find` receives the asterisks in the pattern
  // unexpanded.
  await run('find', [folder, ...conditions], { maxBuffer: Infinity });
  return performance.now() - startedAt;
}
