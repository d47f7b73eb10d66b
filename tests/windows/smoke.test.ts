// Runs the core, the agent and the development cloud as Windows processes under Wine. The browser runs on Linux.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readFile, readdir, writeFile } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { approve, ask, connectWordCount, headline, signIn, startTask } from '../support/person.ts';
import { Screen, canShowWindows } from '../support/screen.ts';
import {
  addReleaseProgram,
  installApplication,
  launchApplication,
  launchRelease,
  launchWithOwnProgram,
  startApplication,
} from './application.ts';
import { type BrowserRelay, startBrowserRelay } from './browser-relay.ts';
import { setUpWine, wine } from './set-up.ts';
import { APP_DATA, DOCUMENTS, NODE_VERSION } from './wine.ts';

/**
 * `reg query` ends with 0 if this key exists and with 1 if it doesn't, which is how the tests
 * below tell whether something was stored there.
 */
const SECRETS_KEY = 'HKCU\\Software\\ZarnDesktopDebug';

/** A release's program is made with the same version of Node as it contains. */
const canMakeProgram = process.versions.node === NODE_VERSION;

/**
 * The 20 characters repeated three times and the ending make 63 characters, but 183 bytes in
 * UTF-8. That still fits the 255 bytes that Linux file systems commonly allow for a name.
 */
const REPORT = `${'华东区第三季度经营分析与下季度计划修订稿'.repeat(3)}.md`;

let relay: BrowserRelay;

// The relay comes first because each start of the application below needs its port. The returned
// function runs after the last test, before the installation is disposed of.
setUpWine(async () => {
  relay = await startBrowserRelay((path) => wine.linuxPath(path));
  await installApplication(wine);
  return () => relay.close();
});

/** The agent runs a connector's command in cmd, and the command calls the core through a named pipe. */
async function callConnector(page: Page): Promise<void> {
  await connectWordCount(page);
  await ask(page, '？');
  await approve(page);
  await page.getByText(/连接器返回.*"characters":5/).waitFor();
}

/** The Linux browser can't attach a Windows file or show a dialog, so this calls the core as the window does. */
async function useShareAndDrive(page: Page): Promise<void> {
  const call = (expression: string) => page.evaluate(expression);
  const attach = async (path: string) => {
    // `JSON.stringify` turns the path into a literal for the evaluated text. It doubles the
    // backslashes, which would otherwise be read there as the start of escapes.
    await call(`zarn.files.admitPaths([${JSON.stringify(path)}])`);
    return call(`zarn.files.uploadCloud(${JSON.stringify(path)})`);
  };
  await writeFile(wine.linuxPath(`${DOCUMENTS}\\预算.txt`), '预算');
  expect(await attach(`${DOCUMENTS}\\预算.txt`)).toMatchObject({ ok: true });
  // A refusal arrives as a value with `ok: false` and not as an exception, so the whole object can
  // be compared.
  expect(await attach('\\\\other\\share\\预算.txt')).toEqual({ ok: false, error: '不支持网络共享路径' });

  await writeFile(wine.linuxPath('E:\\总结.md'), '在U盘上');
  // The backslash is escaped twice, for this template and for the evaluated text: four here are
  // two there, and the folder is `E:\`.
  const { id } = (await call(`zarn.workspaces.create('U盘', 'E:\\\\')`)) as { id: string };
  // The same file by its name within the workspace, by its Windows path and by the form that
  // Unix-like shells on Windows use for drives.
  for (const name of ['总结.md', 'E:\\总结.md', '/e/总结.md']) {
    expect(await call(`zarn.files.readPreview('${id}', ${JSON.stringify(name)})`)).toMatchObject({
      content: '在U盘上',
    });
  }
}

/** Signs in, gets an answer that uses a tool, restarts, does further work and quits. */
async function workAndRestart(
  appData: string,
  documents: string,
  env: NodeJS.ProcessEnv = {},
  workFurther?: (page: Page) => Promise<void>,
  launch = launchApplication,
): Promise<void> {
  const start = () => startApplication(wine, appData, { ...env, BROWSER_RELAY_PORT: String(relay.port) }, launch);
  // Lists the commands of the programs in Wine and one `browser` for each browser of the relay. An
  // empty list thus means that both sides have ended.
  const left = () => [...wine.programs().map(({ command }) => command), ...[...relay.browsers].map(() => 'browser')];

  const first = await start();
  await signIn(first.page);
  await startTask(first.page, `写文件：${REPORT}`);
  await approve(first.page);
  await headline(first.page).filter({ hasText: '已完成' }).waitFor();
  expect(await first.page.getByTestId('chat-answer').last().innerText()).toContain('已经写好');
  // Searches all subfolders and compares names alone, so the test doesn't depend on the folder
  // that the task chose for its report.
  const written = await readdir(wine.linuxPath(documents), { recursive: true });
  expect(written.map((path) => basename(path))).toContain(REPORT);
  await first.page.getByTestId('file-card').last().click();
  await first.page.getByTestId('workspace-dock').getByRole('heading', { name: '工作总结' }).waitFor();
  // Shows that the check for leftovers sees these processes.
  for (const name of ['main.js', '--desktop-run-agent', 'ostrum_memory_service.exe']) {
    await expect.poll(left, { timeout: 30_000 }).toContainEqual(expect.stringContaining(name));
  }
  expect(await first.quit()).toBe(0);
  // Other processes may outlive the one whose exit code was just read, so this polls. The second
  // start must not meet leftovers of the first.
  await expect.poll(left).toEqual([]);

  const second = await start();
  await second.page.getByRole('button', { name: '新建任务' }).waitFor();
  // Reads the conversations from the agent and loads the native SQLite library.
  const artifacts = () => second.page.evaluate('zarn.files.listConversationArtifacts()');
  await expect
    .poll(artifacts, { timeout: 60_000 })
    .toMatchObject({ entries: [{ name: REPORT }], indexing: { active: false } });
  await workFurther?.(second.page);
  expect(await second.quit()).toBe(0);
  await expect.poll(left).toEqual([]);
}

test('works in a data folder with a space and Chinese characters, and leaves the registry alone', async () => {
  const dataDir = 'C:\\林 data';
  await workAndRestart(dataDir, `${dataDir}\\Documents`, { ZARN_DATA_DIR: dataDir }, callConnector);
  // Has to run before the next test, which uses the same installation and expects this key to
  // exist afterwards.
  expect(await wine.run('reg', 'query', SECRETS_KEY)).toBe(1);
  expect(existsSync(wine.linuxPath(`${dataDir}\\pelvoDevuDebug\\pelvo-devu-notify.ico`))).toBe(false);
});

test("works in the user's own folders, with the sign-in stored in the registry", async () => {
  if (canMakeProgram) await addReleaseProgram(wine);
  // With another version of Node the release's program can't be made. The test then still runs,
  // with the ordinary launch.
  const launch = canMakeProgram ? launchWithOwnProgram : launchApplication;
  await workAndRestart(APP_DATA, DOCUMENTS, {}, useShareAndDrive, launch);
  expect(await wine.run('reg', 'query', SECRETS_KEY)).toBe(0);
});

// Builds on the test before, which adds the release's program under the same condition and signs
// in with the same `APP_DATA`. Neither is repeated here, so this test can't run by itself.
test.runIf(canMakeProgram)("Windows starts a release by the release's own program alone", async () => {
  const program = 'C:\\my app\\build\\PelvoDevu.exe';
  const env = { BROWSER_RELAY_PORT: String(relay.port) };
  const { page, quit } = await startApplication(wine, APP_DATA, env, launchRelease);
  await page.getByRole('button', { name: '新建任务' }).waitFor();
  expect(await page.evaluate('zarn.app.setAutoLaunch(true)')).toEqual({ ok: true });
  expect(await quit()).toBe(0);

  const run = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';
  await wine.run('reg', 'export', run, 'C:\\run.reg');
  // `reg export` writes UTF-16, and its format escapes quotes and backslashes within a value. The
  // entry `"C:\my app\build\PelvoDevu.exe"` therefore appears as `"\"C:\\my
  // app\\build\\PelvoDevu.exe\""`. The closing quotes belong to the expected text, so an argument
  // after the program would make it fail.
  const entries = await readFile(wine.linuxPath('C:\\run.reg'), 'utf16le');
  expect(entries).toContain(`="\\"${program.replaceAll('\\', '\\\\')}\\""`);
  const menu = `${APP_DATA}\\Microsoft\\Windows\\Start Menu\\Programs`;
  const shortcut = await readFile(wine.linuxPath(`${menu}\\PelvoDevu.lnk`));
  // A shortcut can hold strings in a single-byte encoding as well as in UTF-16. The program's path
  // is looked for in the first form and `node.exe` in the second.
  expect(shortcut.includes(program)).toBe(true);
  expect(shortcut.includes(Buffer.from('node.exe', 'utf16le'))).toBe(false);
  // The application keeps folders in use with such scripts.
  expect(await wine.run(program, '-e', 'process.exit(7)')).toBe(7);
});

test.runIf(canShowWindows)('a failed start shows its reason and where the log is', async () => {
  const screen = new Screen();
  // Registered before the screen starts, so that it is disposed of even if the start or a later
  // step throws.
  onTestFinished(() => screen.dispose());
  await screen.start();
  await wine.shutDown();
  const env = { DISPLAY: screen.display, ZARN_HEADLESS: '', ZARN_BROWSER: 'C:\\missing.exe' };
  const exited = once(launchApplication(wine, env), 'exit');
  // `xdotool` fails as long as no window matches. The empty text from `catch` counts as "not yet",
  // and the wait goes on for up to 60 seconds.
  await vi.waitUntil(() => screen.xdotool('search --name ^PelvoDevu$').catch(() => ''), 60_000);
  await screen.xdotool('search --name ^PelvoDevu$ windowactivate --sync keydown Return');
  // Return dismisses the message, and the application then has to end with 1. Listening for the
  // exit began at the launch, so an early one isn't lost.
  expect((await exited)[0]).toBe(1);
});

// Judges what the tests above have started, so it has to stay last. The two starts below would
// also be counted against a test that checked the list after them.
test('none of this has started PowerShell or the registry tool', async () => {
  expect(await wine.forbiddenStarts()).toEqual([]);
  // Shows that a start would have been noticed.
  for (const program of ['powershell.exe', 'reg.exe']) await once(wine.start([program, 'anything']), 'exit');
  expect(await wine.forbiddenStarts()).toEqual([
    expect.stringMatching(/powershell.*anything/),
    expect.stringMatching(/reg.*anything/),
  ]);
});
