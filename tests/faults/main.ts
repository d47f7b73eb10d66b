/*
 * Kills a random process of the application, or signs the user out, while four operations run at
 * once, and then checks that everything the application has claimed is still true. Each run calls
 * `play`, which starts the operations, strikes after a random delay and brings the application
 * back, and then `check`, which tests all recorded facts and searches the disk for partial
 * downloads and secrets. The state is shared at module level: `day` and `page` always have to
 * point to the current window, and `run` numbers both the operations and the logs. A fault is
 * counted and logged without stopping the runs, and decides the exit code at the end.
 */
import { mkdir, readFile, readdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import type { Page } from 'playwright-core';
import { WebSocket } from 'ws';
import type { ZarnApi } from '#shared/bridge/contract';
import { errorMessage } from '#shared/lib/errors';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { PhoneLink } from '../../dev/cloud/phone/page/phone-link.ts';
import { UNITS_TOKEN } from '../../dev/connectors/samples.ts';
import { TestComputer } from '../support/application.ts';
import { signIn } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { readAccount } from './account.ts';
import { type Day, OPERATIONS, findPartialDownloads, openWorkspace, userRoot } from './day.ts';
import { ROLE_NAMES, isRunning, kill } from './processes.ts';

declare const zarn: ZarnApi;

const SIGN_OUT = 'sign-out';
const OPERATIONS_AT_ONCE = 4;
const LONGEST_START_MS = 5000;
/** About as long as most operations take. */
const LONGEST_DELAY_MS = 1500;
/** The only operation during which a role has a process. */
const BRIEF_ROLES: Record<string, string> = {
  'page browser': 'web page',
  converter: 'conversion',
  'connector tool': 'connector',
};
/** The core waits longer each time before it restarts one that exits soon after its start. */
const SUPERVISED = new Set(['agent', 'gateway']);
/**
 * Serves twice: as the pause before a supervised role is killed again, and as the time a fact has
 * to become true after a kill.
 */
const REST_MS = 60_000;
/** A web page that opens during the sign-out starts its browser again, which then ends by itself. */
const IDLE_BROWSER_MS = 60_000;
/** Every token of the development cloud is a JSON Web Token with this header. */
const SECRET = new RegExp(`${UNITS_TOKEN}|eyJhbGciOiJIUzI1NiIsInR5cCI6IkpXVCJ9\\.`);

const { values } = parseArgs({
  options: {
    runs: { type: 'string', default: '50' },
    seed: { type: 'string', default: String(Date.now() % 100_000) },
    roles: { type: 'string', default: [...ROLE_NAMES, SIGN_OUT].join() },
    operations: { type: 'string', default: Object.keys(OPERATIONS).join() },
  },
});
const roles = values.roles.split(',');
const operations = values.operations.split(',');

/**
 * The same seed gives the same sequence of numbers, but not always the same run: which roles have
 * rested, and whether a process was hit, depends on the clock.
 */
let state = Number(values.seed);
function random(): number {
  // `Math.imul` keeps the low 32 bits and `>>> 0` makes them unsigned, so the quotient is at least
  // 0 and below 1. Seed 0 gives 1,013,904,223 first, which is about 0.236.
  state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
  return state / 2 ** 32;
}
const pick = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)]!;

let run = 0;
let faults = 0;
let lastFault = 0;
/** How often each role was killed during each operation. */
const kills = new Map<string, number>();
const count = (moment: string) => kills.set(moment, (kills.get(moment) ?? 0) + 1);
const killedAt = new Map<string, number>();

const logs = join(tmpdir(), `faults-${values.seed}`);
await mkdir(logs, { recursive: true });
const computer = await TestComputer.create();
// A signal would otherwise end the test without the `finally` at the bottom, and leave the
// application running.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => void computer.dispose().finally(() => process.exit(1)));
}

/**
 * Doesn't throw, so the runs go on. The log is named after the run, so a second fault in the same
 * run overwrites it with a later state.
 */
async function report(text: string): Promise<void> {
  faults += 1;
  lastFault = run;
  console.log(`  FAULT ${text}`);
  await writeFile(join(logs, `${run}.log`), await computer.log());
}

/** A condition that fails isn't met yet. */
async function waitUntil(condition: () => boolean | Promise<boolean>, timeoutMs: number): Promise<boolean> {
  // The async wrapper turns an error thrown directly into a rejection, so that the `catch` below
  // handles both kinds.
  const isMet = async () => condition();
  const deadline = Date.now() + timeoutMs;
  while (!(await isMet().catch(() => false))) {
    if (Date.now() > deadline) return false;
    await sleep(100);
  }
  return true;
}

async function start(): Promise<Page> {
  return computer.start({ ZARN_OFFICE_CONVERT: 'on' });
}

/** Waits for the end of a run whose core was killed, or has quit. */
async function waitForEnd(): Promise<void> {
  if (!(await waitUntil(() => computer.hasExited, 60_000))) await report('the core is still running');
  if (!(await waitUntil(() => processesOf(computer.dir).length === 0, 15_000))) {
    const left = processesOf(computer.dir);
    await report(`still running: ${left.map(({ pid, command }) => `${pid} ${command.slice(0, 200)}`).join('\n')}`);
    // Already reported, and removed so that they can't disturb the next start or be counted again.
    for (const { pid } of left) process.kill(pid, 'SIGKILL');
  }
}

async function restart(): Promise<void> {
  await waitForEnd();
  // In 40% of the restarts the core is killed a second time, up to five seconds into its start.
  if (random() < 0.4) {
    await computer.launch({ ZARN_OFFICE_CONVERT: 'on' });
    const delay = Math.round(random() * LONGEST_START_MS);
    await sleep(delay);
    kill('core', computer);
    count('core, start');
    console.log(`    killed again ${delay} ms into the next start`);
    await waitForEnd();
  }
  await showPage(await start());
}

/**
 * Changes the existing `day` rather than replacing it, so operations that are still running go on
 * with the new window.
 */
async function showPage(shown: Page): Promise<void> {
  page = shown;
  day.page = page;
  await page.getByRole('button', { name: '新建任务' }).waitFor();
}

/** Signs in as someone else, who must find nothing of the first user, and returns to the first one. */
async function changeUsers(): Promise<void> {
  const signedOut = () => Promise.reject(new Error('Signed out'));
  await page.evaluate(() => zarn.auth.logout());
  // What is still running must not go on in the next account.
  day.page = { evaluate: signedOut, evaluateHandle: signedOut };
  await signIn(page, 'other');
  await sleep(random() * 3000);
  const seen = await readAccount(page);
  for (const [name, value] of Object.entries(seen)) {
    // The text of the page may contain anything but a mark, and the line with the mark is
    // reported. For the lists, a single entry is already a finding.
    const found =
      typeof value === 'string' ? /.*run-\d+x.*/.exec(value)?.[0] : value.length > 0 && JSON.stringify(value);
    if (found) await report(`the next user sees ${name}: ${found.slice(0, 500)}`);
  }
  for (const path of await filesWith(/run-\d+x/, userRoot(day, 1))) await report(`the next user has ${path}`);
  for (const role of Object.keys(BRIEF_ROLES)) {
    if (!(await waitUntil(() => !isRunning(role, computer), IDLE_BROWSER_MS + 10_000)))
      await report(`${role} runs on after the sign-out`);
  }
  await page.evaluate(() => zarn.auth.logout());
  await signIn(page);
  day = { ...day, page };
}

/**
 * Rejects if `folder` itself doesn't exist; only the folders below it may vanish. The expression
 * must not have the `g` flag, since `test` would then remember its position from one file to the
 * next.
 */
async function filesWith(text: RegExp, folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const found = entries.map(async (entry): Promise<string[]> => {
    const path = join(folder, entry.name);
    // The application may delete either meanwhile, such as the folder of a conversion that has ended.
    if (entry.isDirectory()) return filesWith(text, path).catch(() => []);
    if (!entry.isFile()) return [];
    // In Latin-1 every byte is a character, so databases and other binary files can be searched
    // for ASCII text too.
    return text.test(path) || text.test(await readFile(path, 'latin1').catch(() => '')) ? [path] : [];
  });
  return (await Promise.all(found)).flat();
}

async function check(): Promise<void> {
  const openTurns = () => page.evaluate(() => zarn.chat.listOpenTurns());
  if (!(await waitUntil(async () => (await openTurns()).length === 0, 30_000))) {
    await report(`open turns: ${JSON.stringify(await openTurns())}`);
  }
  await Promise.all(
    [...day.facts].map(async ([about, fact]) => {
      if (await waitUntil(() => fact.isTrue(day), REST_MS)) return;
      // Asks once more to learn the reason, either `false` or the message of the error.
      const cause = await fact.isTrue(day).then(String, errorMessage);
      await report(`no longer true: ${fact.text} (${cause})`);
      // Dropped after the report, or each later run would wait for it and count it again.
      day.facts.delete(about);
    }),
  );
  for (const path of await findPartialDownloads(day)) await report(`${path} is not whole`);
  for (const path of await filesWith(SECRET, computer.dataDir)) await report(`a secret is in ${path}`);
}

async function play(): Promise<void> {
  // A role that was never killed counts as rested. If the options leave only roles that haven't,
  // one of them is taken anyway.
  const rested = roles.filter((each) => !SUPERVISED.has(each) || Date.now() - (killedAt.get(each) ?? 0) > REST_MS);
  const role = pick(rested.length > 0 ? rested : roles);
  const brief = BRIEF_ROLES[role];
  const chosen = Array.from({ length: OPERATIONS_AT_ONCE }, () => pick(operations));
  // Makes sure that the operation that starts this role's process is among the four. The delay is
  // then at most 300 ms instead of 1500, counted after the process has appeared.
  if (brief) chosen[0] = brief;
  const delay = Math.round(random() * (brief ? LONGEST_DELAY_MS / 5 : LONGEST_DELAY_MS));
  const work = chosen.map(async (name, index) => {
    const startedAt = Date.now();
    // Unique across the whole test: run 3 with index 2 gives 14, and the mark `run-14x`.
    const number = run * chosen.length + index;
    // Failures become text, so an operation that the kill has broken neither rejects `work` nor
    // counts as a fault by itself.
    const outcome = await OPERATIONS[name]!(day, { run: number, mark: `run-${number}x` }).then(
      () => 'done',
      errorMessage,
    );
    return { name, outcome: outcome.split('\n')[0]!, milliseconds: Date.now() - startedAt };
  });

  if (brief) await waitUntil(() => isRunning(role, computer), 5000);
  await sleep(delay);
  if (role === 'window') await computer.forgetWindow();
  const isHit = role === SIGN_OUT || kill(role, computer);
  killedAt.set(role, Date.now());
  console.log(`${run} ${chosen.join(' + ')}: ${role} after ${delay} ms${isHit ? '' : ', but it was not running'}`);
  if (isHit) for (const name of chosen) count(`${role}, ${name}`);
  if (role === SIGN_OUT) await changeUsers();
  if (isHit && role === 'core') await restart();
  // The core opens the window again by itself. After several crashes it quits.
  if (isHit && role === 'window') await computer.attach().then(showPage, restart);

  // The sleep yields `undefined`, which marks the timeout. It is longer than the 120 seconds of
  // `waitFor` in `day.ts`, so a stuck turn normally reports itself by name first.
  const results = await Promise.race([Promise.all(work), sleep(180_000)]);
  if (!results) return report('an operation never ended');
  for (const { name, outcome, milliseconds } of results) {
    console.log(`    ${name}: ${outcome} (${milliseconds} ms)`);
    if (outcome.includes('never ended')) await report(outcome);
  }
}

// At this rate a file of 480,000 bytes takes about a quarter of a second, which leaves time for a
// kill in the middle.
computer.development.cloud.control.drive.bytesPerSecond = 2_000_000;
/** Ignores a failed connection as browsers do. The phone tries to connect again while the computer is shut down. */
class BrowserSocket extends WebSocket {
  constructor(url: string) {
    super(url);
    // An `error` event without a listener would throw and end the test.
    this.on('error', () => {});
  }
}
// The phone page's own client, which expects a browser.
Object.assign(globalThis, {
  location: new URL(computer.development.cloud.phonePage),
  WebSocket: BrowserSocket,
});
/**
 * Created after the globals above are set, since its client expects them.
 */
const phone = new PhoneLink(computer.development.cloud.phoneKey, ACCOUNTS[0].uid);
let page = await start();
await signIn(page);
let day: Day = { computer, page, phone, workspaceId: await openWorkspace(computer, page), facts: new Map() };
try {
  for (run = 1; run <= Number(values.runs); run++) {
    await play();
    await check();
  }
  await computer.closeWindow(page);
  const left = processesOf(computer.dir);
  if (left.length > 0) await report(`left after quitting: ${left.map(({ command }) => command).join('\n')}`);
} finally {
  // After 50 complete runs the loop leaves `run` at 51, hence the subtraction.
  console.log(`\nSeed ${values.seed}: ${faults} faults, the last in run ${lastFault} of ${run - 1}. Logs: ${logs}`);
  for (const [moment, count] of [...kills].toSorted(([a], [b]) => a.localeCompare(b)))
    console.log(`${String(count).padStart(4)}  ${moment}`);
  await computer.dispose();
}
process.exit(faults > 0 ? 1 : 0);
