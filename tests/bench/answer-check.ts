import { readFile } from 'node:fs/promises';
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { askForLongAnswer } from './long-answer.ts';
import type { Row } from './measure.ts';
import { openApplication } from './windows.ts';

const POLL_MS = 200;
/** The unit in which Linux reports process CPU time. */
const TICK_MS = 10;

/** Measures the core's CPU time for a 200 KB answer, with and without the content-safety check. */
export async function measureAnswerCheck(computer: TestComputer): Promise<Row[]> {
  const floors = [await answerCpuTime(computer, 'off')];
  const figures = [await answerCpuTime(computer, 'on')];
  const what = 'Long answer: CPU time of the core';
  return [{ what, unit: 'ms', figures, floor: 'without the answer check', floors, aim: { timesFloor: 1.25 } }];
}

async function answerCpuTime(computer: TestComputer, check: 'on' | 'off'): Promise<number> {
  const { page, close } = await openApplication(computer, { ZARN_RISK_CONTROL: check });
  await askForLongAnswer(page);
  const before = await processorTime(computer.pid);
  while (!(await page.evaluate<boolean>('!!window.hasEnded'))) await delay(POLL_MS);
  const worked = (await processorTime(computer.pid)) - before;
  await close();
  return worked;
}

export async function processorTime(pid: number): Promise<number> {
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8');
  // Skip the command name, which is in parentheses and may contain spaces.
  const [, , , , , , , , , , , user, system] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  return (Number(user) + Number(system)) * TICK_MS;
}
