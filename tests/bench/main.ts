import { rmSync } from 'node:fs';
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
import { measureDrive } from './drive.ts';
import { measureFolders } from './folders.ts';
import { measureHistory } from './history.ts';
import { measureInstalledSkills } from './installed-skills.ts';
import { measureKeystroke } from './keystroke.ts';
import { measureLog } from './log.ts';
import { measureLongAnswer } from './long-answer.ts';
import { measureMarket } from './market.ts';
import type { Measure, Row } from './measure.ts';
import { measurePdf } from './pdf.ts';
import { measureReports } from './reports.ts';
import { measureScheduled } from './scheduled.ts';
import { measureSearch } from './search.ts';
import { measureSheetEditor } from './sheet-editor.ts';
import { measureSidebar } from './sidebar.ts';
import { measureSlideEditor } from './slide-editor.ts';
import { measureSlides } from './slides.ts';
import { measureStart } from './start.ts';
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
  workbook: measureWorkbook,
  'sheet-editor': measureSheetEditor,
  slides: measureSlides,
  'slide-editor': measureSlideEditor,
  'word-typing': measureWordTyping,
  scheduled: measureScheduled,
  'cloud-store': measureCloudStore,
  search: measureSearch,
  sidebar: measureSidebar,
  connectors: measureConnectors,
  market: measureMarket,
  drive: measureDrive,
};

const names = process.argv.slice(2);
const unknown = names.find((name) => !(name in MEASURES));
if (unknown) {
  console.error(`Unknown benchmark "${unknown}". Available: ${Object.keys(MEASURES).join(', ')}`);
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

const page = await computer.start();
await signIn(page);
await computer.closeWindow(page);

const rows: Row[] = [];
for (const name of names.length > 0 ? names : Object.keys(MEASURES)) {
  console.log(`Measuring ${name}…`);
  try {
    rows.push(...(await MEASURES[name]!(computer)));
  } catch (error) {
    // The other figures took many minutes.
    console.error(error);
    process.exitCode = 1;
  }
}
console.log(`\n${formatTable(rows)}`);
process.exit();

function kill({ pid }: { pid: number }): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // Already exited.
  }
}
