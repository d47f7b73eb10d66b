/*
 * Exercises the dock skill's command line against a running application, sometimes through an
 * agent's task and sometimes by calling the client directly with a skill process's environment.
 * The setup opens one workbook and keeps its tab id, which later tests share. The tests depend on
 * their order: the second starts a long turn that keeps the direct commands after it permitted,
 * and the last test stops that turn to see them refused.
 */
import { execFileSync } from 'node:child_process';
import ExcelJS from 'exceljs';
import { beforeAll, expect, test } from 'vitest';
import { BrowserClient } from '../browser/browser-client.ts';
import { LinkedFiles } from '../previews/linked-files.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline } from '../support/person.ts';
import { DOCK_CLI, conversationOnScreen, dockCli, dockTabId, setCell, skillEnvironment } from './skill-client.ts';

let env: Record<string, string>;
let tabId: string;
let files: LinkedFiles;

/**
 * The button's presence is the sign that a turn runs, and its removal that the turn has ended.
 * Both helpers below wait for that rather than for a fixed time.
 */
const stopButton = () => page.getByTestId('composer-stop');
/** The tool servers serve only tasks that are running. */
const startLongTurn = async () => {
  await ask(page, '迟答 600');
  await stopButton().waitFor();
};
const stopTurn = async () => {
  await stopButton().click();
  await stopButton().waitFor({ state: 'detached' });
};

setUpJourney({ prepare: async () => ({ ZARN_TOOL_GUARD: 'on' }) });
beforeAll(async () => {
  // Stored before the reload, so that the page starts with the setting in place.
  await page.evaluate(() => localStorage.setItem('zarn.dockPluginEnabled', '["git"]'));
  await page.reload();
  env = await skillEnvironment();
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet('销售').addRow(['华东', 12]);
  files = await LinkedFiles.start(page);
  await files.open('销售.xlsx', Buffer.from(await workbook.xlsx.writeBuffer()));
  await page.getByRole('gridcell', { name: '华东' }).waitFor();
  // This turn exists only for the id lookup, and is stopped again so that the first test finds no
  // turn in progress.
  await startLongTurn();
  tabId = await dockTabId(env, '销售.xlsx');
  await stopTurn();
}, 120_000);

test('the agent writes a cell of the open workbook with the dock skill', async () => {
  const command = `editor setCell --tab ${tabId} --sheet 销售 --a1 A1 --value 华南`;
  await ask(page, `运行 \`"${process.execPath}" "${DOCK_CLI}" ${command}\``);
  await approve(page);
  await page.getByRole('gridcell', { name: '华南' }).waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await expect.poll(() => computer.log()).toMatch(/dock\.execute.*argsSummary/);
});

test('the agent is told that a preview writes nothing, and a reload shows the file again', async () => {
  await startLongTurn();
  const write = await setCell(env, tabId, '销售', 'A1', '华中');
  expect(write).toMatchObject({ ok: true, result: { written: false } });
  const { result } = await dockCli(env, 'tab', 'info', '--tab', tabId);
  expect(result).toMatchObject({ tabId, path: expect.stringContaining('销售.xlsx') });
  expect(await dockCli(env, 'files', 'reload', '--tab', tabId)).toMatchObject({ ok: true });
  // Cell A1 went from 华东 to 华南 in the first test and to 华中 above. Seeing 华东 again proves that
  // neither write reached the disk.
  await page.getByRole('gridcell', { name: '华东' }).waitFor();
});

test('a command switches tabs', async () => {
  await dockCli(env, 'tab', 'activate', '--tab', await dockTabId(env, '目录.md'));
  await page.getByRole('tab', { name: '目录.md', selected: true }).waitFor();
});

// The arguments are functions because the table is built before `beforeAll` has set `tabId`. `git
// status` is refused only while no 代码审查 tab is open, so this must run before the next test opens
// one.
test.each([
  ['TAB_WRONG_CONVERSATION', () => ['tab', 'info', '--tab', tabId, '--conversation', 'another']],
  ['NO_SUCH_TAB', () => ['tab', 'info', '--tab', 'closed']],
  ['NO_SUCH_TAB', () => ['git', 'status']],
  ['UNSUPPORTED', () => ['editor', 'setText', '--tab', tabId, '--ref', 'docv1:s:销售!A1', '--text', '甲']],
  ['NOT_FOUND', () => ['editor', 'setCell', '--tab', tabId, '--sheet', '没有', '--a1', 'A1', '--value', '1']],
])('a command is refused with %s', async (code, args) => {
  expect(await dockCli(env, ...args())).toMatchObject({ ok: false, error: { code } });
});

test('the agent lists the uncommitted changes', async () => {
  execFileSync('git', ['init', '--quiet'], { cwd: files.folder });
  await files.write('新.txt', '一\n二\n');
  await page.getByRole('button', { name: '新建标签页' }).click();
  await page.getByRole('button', { name: '代码审查' }).click();
  // Called only to wait until the tab is known; the id isn't needed.
  await dockTabId(env, '代码审查');
  const { result } = await dockCli(env, 'git', 'status');
  expect(result?.files).toContainEqual(
    expect.objectContaining({ filePath: expect.stringContaining('新.txt'), linesAdded: 2 }),
  );
});

test('the tabs and web pages of a task can only be used while it runs', async () => {
  await stopTurn();
  // Turns `workspace-dock/scripts/dock-cli.mjs` into `in-app-browser/scripts/browser-cli.mjs`.
  const browserCli = DOCK_CLI.replace('workspace-dock', 'in-app-browser').replace('dock-cli', 'browser-cli');
  const url = `${computer.development.cloud.web}form`;
  await ask(page, `运行 \`"${process.execPath}" "${browserCli}" open --url ${url}\``);
  await approve(page);
  await page.getByRole('tab', { name: '活动报名' }).waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // The environment is the one that worked before, so the refusal comes from the task having
  // ended.
  const tabs = await new BrowserClient(env, conversationOnScreen()).call('tabs');
  expect(tabs).toMatchObject({ status: 403, error: { code: 'WRONG_CONVERSATION' } });
  expect(await dockCli(env, 'state')).toMatchObject({ ok: false, error: { code: 'TAB_WRONG_CONVERSATION' } });
});
