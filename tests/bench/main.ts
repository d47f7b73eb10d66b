import { rmSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { TestComputer } from '../support/application.ts';
import { signIn } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { measureAnswerCheck } from './answer-check.ts';
import { measureArtifacts } from './artifacts.ts';
import { measureAtRest } from './at-rest.ts';
import { measureBridge } from './bridge.ts';
import { measureBrowser } from './browser.ts';
import { measureCloudStore } from './cloud-store.ts';
import { measureConnectors } from './connectors.ts';
import { measureConversation } from './conversation.ts';
import { measureConversion } from './conversion.ts';
import { HEAVY, SMALL, fillDataFolder } from './data-folder.ts';
import { measureDrive } from './drive.ts';
import { measureEveryday } from './everyday.ts';
import { measureFolders } from './folders.ts';
import { measureHistory } from './history.ts';
import { measureInstalledSkills } from './installed-skills.ts';
import { measureKeystroke } from './keystroke.ts';
import { measureLog } from './log.ts';
import { measureLongAnswer } from './long-answer.ts';
import { measureMarket } from './market.ts';
import type { Measure, Row } from './measure.ts';
import { measurePdf } from './pdf.ts';
import { measurePhoneTurn } from './phone-turn.ts';
import { measurePhotos } from './photos.ts';
import { measureReports } from './reports.ts';
import { measureReview } from './review.ts';
import { measureScheduled } from './scheduled.ts';
import { measureSearch } from './search.ts';
import { measureSheetEditor } from './sheet-editor.ts';
import { measureSidebar } from './sidebar.ts';
import { measureSlideEditor } from './slide-editor.ts';
import { measureSlides } from './slides.ts';
import { measureStart } from './start.ts';
import { measureSummary } from './summary.ts';
import { formatTable } from './table.ts';
import { measureTurnMemory } from './turn-memory.ts';
import { measureWordTyping } from './word-typing.ts';
import { measureWorkbook } from './workbook.ts';

/** Keyed by the name used on the command line. */
const MEASURES: Record<string, Measure> = {
  start: measureStart,
  'at-rest': measureAtRest,
  'turn-memory': measureTurnMemory,
  bridge: measureBridge,
  'long-answer': measureLongAnswer,
  'answer-check': measureAnswerCheck,
  reports: measureReports,
  'phone-turn': measurePhoneTurn,
  conversation: measureConversation,
  history: measureHistory,
  folders: measureFolders,
  artifacts: measureArtifacts,
  'installed-skills': measureInstalledSkills,
  keystroke: measureKeystroke,
  log: measureLog,
  conversion: measureConversion,
  browser: measureBrowser,
  pdf: measurePdf,
  photos: measurePhotos,
  workbook: measureWorkbook,
  summary: measureSummary,
  'sheet-editor': measureSheetEditor,
  slides: measureSlides,
  'slide-editor': measureSlideEditor,
  'word-typing': measureWordTyping,
  review: measureReview,
  scheduled: measureScheduled,
  'cloud-store': measureCloudStore,
  search: measureSearch,
  sidebar: measureSidebar,
  connectors: measureConnectors,
  market: measureMarket,
  drive: measureDrive,
  // Last, because it adds to the data folder.
  everyday: measureEveryday,
};

/** The others replace what is in the data folder, or its size doesn't matter to them. */
const ON_HEAVY_DATA = ['start', 'at-rest', 'installed-skills', 'keystroke', 'sidebar', 'everyday'];

const { values: options, positionals: names } = parseArgs({
  allowPositionals: true,
  options: { heavy: { type: 'boolean' } },
});
const available = options.heavy ? ON_HEAVY_DATA : Object.keys(MEASURES);
const unknown = names.find((name) => !available.includes(name));
if (unknown) {
  console.error(`Unknown benchmark "${unknown}". Available: ${available.join(', ')}`);
  process.exit(1);
}

const computer = await TestComputer.create();
// Puts the browsers' temporary files in the folder that is removed on exit.
process.env.TMPDIR = process.env.TEMP = computer.dir;
// Clean up synchronously on any exit, so an interrupted benchmark can't start more processes.
process.on('exit', () => {
  for (let left = processesOf(computer.dir); left.length > 0; left = processesOf(computer.dir)) left.forEach(kill);
  rmSync(computer.dir, { recursive: true, force: true });
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1));

await prepare(computer);
// Its folder is in the first one's, and is removed with it.
const heavy = options.heavy && (await TestComputer.create());
if (heavy) {
  await prepare(heavy);
  console.log('Filling the data folders…');
  await fillDataFolder(computer, SMALL);
  await fillDataFolder(heavy, HEAVY);
}

const rows: Row[] = [];
// Always in this order, because some leave something behind that a later one can't start with.
for (const name of available.filter((each) => names.length === 0 || names.includes(each))) {
  console.log(`Measuring ${name}…`);
  try {
    const measured = await MEASURES[name]!(computer);
    rows.push(...(heavy ? compare(await MEASURES[name]!(heavy), measured) : measured));
  } catch (error) {
    // The other figures took many minutes.
    console.error(error);
    process.exitCode = 1;
  }
}
console.log(`\n${formatTable(rows)}`);
process.exit();

async function prepare(each: TestComputer): Promise<void> {
  const page = await each.start();
  await signIn(page);
  await each.closeWindow(page);
}

/** The figures of the small data folder are the floors of the heavy one. */
function compare(onHeavy: Row[], onSmall: Row[]): Row[] {
  return onHeavy.map((row, index) => ({
    ...row,
    floor: 'on a small data folder',
    floors: onSmall[index]!.figures,
    aim: { timesFloor: 1.5 },
  }));
}

function kill({ pid }: { pid: number }): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // Already exited.
  }
}
