/*
 * Measures the time from launch until the application takes input, against the same browser
 * opening an empty page. Starts that only warm things up come first, then both kinds take turns
 * for nine runs.
 */
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import { type OpenWindow, openApplication, openEmptyPage } from './windows.ts';

const RUNS = 9;
/** The browser uses its code cache from the third start on. */
const UNMEASURED_RUNS = 3;
const BROWSER_SETTLES_MS = 2500;

/** Measures the time from launch until a signed-in user can type. */
export async function measureStart(computer: TestComputer): Promise<Row[]> {
  const startApplication = () => openApplication(computer);
  const startEmptyPage = () => openEmptyPage(computer);
  await timeOf(startEmptyPage);
  for (let run = 0; run < UNMEASURED_RUNS; run += 1) await timeOf(startApplication, BROWSER_SETTLES_MS);

  const figures: number[] = [];
  const floors: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    floors.push(await timeOf(startEmptyPage));
    figures.push(await timeOf(startApplication));
  }
  return [
    { what: 'Start until ready for input', floor: 'empty page', unit: 'ms', figures, floors, aim: { timesFloor: 1.5 } },
  ];
}

/**
 * The stay and the closing come after the window became usable, so they don't add to the result.
 * Uses Date.now() because usableAt is in epoch milliseconds too: a start at 1,000 that is usable
 * at 2,400 gives 1,400.
 */
async function timeOf(start: () => Promise<OpenWindow>, stayMs = 0): Promise<number> {
  const startedAt = Date.now();
  const window = await start();
  await delay(stayMs);
  await window.close();
  return window.usableAt - startedAt;
}
