import { readFile } from 'node:fs/promises';
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { askForLongAnswer } from './long-answer.ts';
import type { Row } from './measure.ts';
import { openApplication } from './windows.ts';

const LOOK_MS = 200;
/** In which Linux counts the time of a process. */
const TICK_MS = 10;

/** What the core works for an answer of 200 KB, with the content-safety service and without. */
export async function measureAnswerCheck(computer: TestComputer): Promise<Row[]> {
  const floors = [await workOfAnswer(computer, 'off')];
  const figures = [await workOfAnswer(computer, 'on')];
  const what = 'Long answer: work of the core';
  return [{ what, unit: 'ms', figures, floor: 'without the answer check', floors, aim: { timesFloor: 1.25 } }];
}

async function workOfAnswer(computer: TestComputer, check: 'on' | 'off'): Promise<number> {
  const { page, close } = await openApplication(computer, { ZARN_RISK_CONTROL: check });
  await askForLongAnswer(page);
  const before = await processorTime(computer.pid);
  while (!(await page.evaluate<boolean>('!!window.hasEnded'))) await delay(LOOK_MS);
  const worked = (await processorTime(computer.pid)) - before;
  await close();
  return worked;
}

async function processorTime(pid: number): Promise<number> {
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8');
  // The program's name comes first, in brackets, and may hold spaces.
  const [, , , , , , , , , , , user, system] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return (Number(user) + Number(system)) * TICK_MS;
}
