import { readFileSync, readdirSync } from 'node:fs';
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { processorTime } from './answer-check.ts';
import type { Row } from './measure.ts';
import { AGENT_IS_READY, type OpenWindow, openApplication, openEmptyPage } from './windows.ts';

const RUNS = 3;
/** Covers the work that follows the start, such as the first index and the browser's own updates. */
const SETTLE_MS = 30_000;
const WATCH_MS = 20_000;

interface Rest {
  megabytes: number;
  cpuPercent: number;
}

/** Measures what the open window costs while nobody uses it and the caret blinks in the composer. Linux only. */
export async function measureAtRest(computer: TestComputer): Promise<Row[]> {
  const figures: Rest[] = [];
  const floors: Rest[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    floors.push(await watch(computer, await openEmptyPage(computer)));
    const window = await openApplication(computer);
    await window.page.timeWhen(AGENT_IS_READY);
    figures.push(await watch(computer, window));
  }
  const megabytes = (rest: Rest) => rest.megabytes;
  const cpuPercent = (rest: Rest) => rest.cpuPercent;
  return [
    {
      what: 'At rest: memory of the core and the browser',
      unit: 'MB',
      figures: figures.map(megabytes),
      floor: 'empty page',
      floors: floors.map(megabytes),
      aim: { timesFloor: 1.6 },
    },
    {
      what: 'At rest: CPU, of one processor',
      unit: '%',
      figures: figures.map(cpuPercent),
      floor: 'empty page',
      floors: floors.map(cpuPercent),
      aim: { figure: 1 },
    },
  ];
}

async function watch(computer: TestComputer, window: OpenWindow): Promise<Rest> {
  await delay(SETTLE_MS);
  // The agent is left out: the development agent needs other resources than the real one.
  const pids = processesBelow(window.pid, (command) => command.includes(`${computer.dir}/installation/`));
  const before = await cpuTimes(pids);
  await delay(WATCH_MS);
  const worked = (await cpuTimes(pids)) - before;
  const kilobytes = pids.map((pid) =>
    Number(/^Pss:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0),
  );
  await window.close();
  return {
    megabytes: kilobytes.reduce((sum, size) => sum + size) / 1024,
    cpuPercent: (worked / WATCH_MS) * 100,
  };
}

async function cpuTimes(pids: number[]): Promise<number> {
  const times = await Promise.all(pids.map(processorTime));
  return times.reduce((sum, time) => sum + time);
}

/** Returns the process and its descendants without the subtrees that `isLeftOut` matches. */
function processesBelow(root: number, isLeftOut: (command: string) => boolean): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
        const parent = Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[1]);
        return [{ pid: Number(pid), parent, command: readFileSync(`/proc/${pid}/cmdline`, 'utf8') }];
      } catch {
        // It has exited.
        return [];
      }
    });
  const below = (pid: number): number[] => [
    pid,
    ...parents.filter((each) => each.parent === pid && !isLeftOut(each.command)).flatMap((child) => below(child.pid)),
  ];
  return below(root);
}
