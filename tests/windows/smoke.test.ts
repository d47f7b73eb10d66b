// Runs the core, the agent and the development cloud as Windows processes under Wine. The browser runs on Linux.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { basename } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import { approve, ask, connectWordCount, headline, signIn, startTask } from '../support/person.ts';
import { Screen, canShowWindows } from '../support/screen.ts';
import { installApplication, launchApplication, startApplication } from './application.ts';
import { type BrowserRelay, startBrowserRelay } from './browser-relay.ts';
import { setUpWine, wine } from './set-up.ts';

const SECRETS_KEY = 'HKCU\\Software\\ZarnDesktopDebug';
const FOLDERS_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders';

const REPORT = `${'华东区第三季度经营分析与下季度计划修订稿'.repeat(3)}.md`;

let relay: BrowserRelay;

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

/** Signs in, gets an answer that uses a tool, restarts, does further work and quits. */
async function workAndRestart(
  appData: string,
  documents: string,
  env: NodeJS.ProcessEnv = {},
  workFurther?: (page: Page) => Promise<void>,
): Promise<void> {
  const start = () => startApplication(wine, appData, { ...env, BROWSER_RELAY_PORT: String(relay.port) });
  const left = () => [...wine.programs().map(({ command }) => command), ...[...relay.browsers].map(() => 'browser')];

  const first = await start();
  await signIn(first.page);
  await startTask(first.page, `写文件：${REPORT}`);
  await approve(first.page);
  await headline(first.page).filter({ hasText: '已完成' }).waitFor();
  expect(await first.page.getByTestId('chat-answer').last().innerText()).toContain('已经写好');
  const written = await readdir(wine.linuxPath(documents), { recursive: true });
  expect(written.map((path) => basename(path))).toContain(REPORT);
  // Shows that the check for leftovers sees these processes.
  for (const name of ['main.js', '--desktop-run-agent', 'ostrum_memory_service.exe']) {
    await expect.poll(left, { timeout: 30_000 }).toContainEqual(expect.stringContaining(name));
  }
  expect(await first.quit()).toBe(0);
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
  expect(await wine.run('reg', 'query', SECRETS_KEY)).toBe(1);
  expect(existsSync(wine.linuxPath(`${dataDir}\\pelvoDevuDebug\\pelvo-devu-notify.ico`))).toBe(false);
});

test("works in the user's own folders, with the sign-in stored in the registry", async () => {
  const documents = 'C:\\Jörg\\文档';
  expect(
    await wine.run('reg', 'add', FOLDERS_KEY, '/v', 'Personal', '/t', 'REG_EXPAND_SZ', '/d', documents, '/f'),
  ).toBe(0);
  await workAndRestart(`C:\\users\\${userInfo().username}\\AppData\\Roaming`, documents);
  expect(await wine.run('reg', 'query', SECRETS_KEY)).toBe(0);
});

test.runIf(canShowWindows)('a failed start shows its reason and where the log is', async () => {
  const screen = new Screen();
  onTestFinished(() => screen.dispose());
  await screen.start();
  await wine.shutDown();
  const env = { DISPLAY: screen.display, ZARN_HEADLESS: '', ZARN_BROWSER: 'C:\\missing.exe' };
  const exited = once(launchApplication(wine, env), 'exit');
  await vi.waitUntil(() => screen.xdotool('search --name ^PelvoDevu$').catch(() => ''), 60_000);
  await screen.xdotool('search --name ^PelvoDevu$ windowactivate --sync keydown Return');
  expect((await exited)[0]).toBe(1);
});

test('none of this has started PowerShell or the registry tool', async () => {
  expect(await wine.forbiddenStarts()).toEqual([]);
  // Shows that a start would have been noticed.
  for (const program of ['powershell.exe', 'reg.exe']) await once(wine.start([program, 'anything']), 'exit');
  expect(await wine.forbiddenStarts()).toEqual([
    expect.stringMatching(/powershell.*anything/),
    expect.stringMatching(/reg.*anything/),
  ]);
});
