/*
 * Repeats a whole simulated day on one computer and turns the timings into rows for the report.
 * The data folder is filled first if needed, then `spendDay` runs one day after another, and the
 * last step only rearranges the collected numbers. Figures and floors come from the same days, so
 * load that slows a whole day affects both.
 */
import type { TestComputer } from '../support/application.ts';
import { SMALL, fillDataFolder } from './data-folder.ts';
import { NOTES_TASK } from './data-tasks.ts';
import { type Day, spendDay } from './day.ts';
import type { Row } from './measure.ts';
import { openSessions } from './sessions.ts';

const RUNS = 3;

export async function measureEveryday(computer: TestComputer): Promise<Row[]> {
  const store = await openSessions(computer);
  // The notes task serves as the marker for a filled folder, so a computer that already has it
  // keeps its data.
  if (!store.get(NOTES_TASK)) await fillDataFolder(computer, SMALL);
  const days: Day[] = [];
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    const day = await spendDay(computer);
    // The loop runs four times and keeps three days.
    if (run > 0) days.push(day);
  }
  // Reads two fields from every day, so `figures[i]` and `floors[i]` belong to the same day. With
  // `notes` of 40, 42 and 41 and `nextFrame` of 16, 17 and 16, the row gets exactly these two
  // lists.
  const compare = (what: string, figure: keyof Day, [floor, name]: [string, keyof Day], aim: Row['aim']): Row => {
    return {
      what,
      unit: 'ms',
      figures: days.map((day) => day[figure]),
      floor,
      floors: days.map((day) => day[name]),
      aim,
    };
  };
  const NEXT_FRAME: [string, keyof Day] = ['the next frame', 'nextFrame'];
  const IDLE_FRAME: [string, keyof Day] = ['idle page', 'idleFrame'];
  return [
    compare('Opening a task', 'notes', NEXT_FRAME, { figure: 100 }),
    compare('Opening the longest conversation', 'history', NEXT_FRAME, { figure: 100 }),
    compare('Opening the longest answers: longest frame', 'reportsFrame', IDLE_FRAME, { figure: 50 }),
    compare('Keystroke in a task', 'keystroke', ['in a bare text field', 'bareKeystroke'], { figure: 16 }),
    compare('Sending until the first words', 'firstWords', ['until the core pushes them', 'pushedWords'], {
      timesFloor: 1.5,
    }),
    compare('After a turn: longest frame', 'turnFrame', IDLE_FRAME, { figure: 50 }),
    compare('Searching all tasks', 'search', NEXT_FRAME, { figure: 500 }),
    compare('Searching them with the next keystroke', 'nextSearch', NEXT_FRAME, { figure: 500 }),
    compare('Opening the files of all tasks', 'files', NEXT_FRAME, { figure: 100 }),
    compare('Opening the scheduled tasks', 'scheduled', NEXT_FRAME, { figure: 100 }),
    compare('Opening their run history', 'runs', NEXT_FRAME, { figure: 100 }),
    compare('Quitting', 'quit', ['closing an empty page', 'closeEmptyPage'], { timesFloor: 2 }),
    compare('All day: longest block of the core', 'block', ['when idle', 'idleBlock'], { figure: 50 }),
    compare('All day: longest frame', 'frame', IDLE_FRAME, { figure: 50 }),
  ];
}
