import ExcelJS from 'exceljs';
import { beforeAll, expect, test } from 'vitest';
import { LinkedFiles } from '../previews/linked-files.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { approve, ask } from '../support/person.ts';
import { DOCK_CLI, dockCli, dockTabId, skillEnvironment } from './skill-client.ts';

let env: Record<string, string>;
let tabId: string;

setUpJourney();
beforeAll(async () => {
  env = await skillEnvironment();
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet('销售').addRow(['华东', 12]);
  const files = await LinkedFiles.start(page);
  await files.open('销售.xlsx', Buffer.from(await workbook.xlsx.writeBuffer()));
  await page.getByRole('gridcell', { name: '华东' }).waitFor();
  tabId = await dockTabId(env, '销售.xlsx');
}, 120_000);

test('the agent writes a cell of the open workbook with the dock skill', async () => {
  const command = `editor setCell --tab ${tabId} --sheet 销售 --a1 A1 --value 华南`;
  await ask(page, `运行 \`"${process.execPath}" "${DOCK_CLI}" ${command}\``);
  await approve(page);
  await page.getByRole('gridcell', { name: '华南' }).waitFor();
  await expect.poll(() => computer.log()).toMatch(/dock\.execute.*argsSummary/);
});

test('a command switches tabs', async () => {
  await dockCli(env, 'tab', 'activate', '--tab', await dockTabId(env, '目录.md'));
  await page.getByRole('tab', { name: '目录.md', selected: true }).waitFor();
});

test.each([
  ['TAB_WRONG_CONVERSATION', () => ['tab', 'info', '--tab', tabId, '--conversation', 'another']],
  ['NO_SUCH_TAB', () => ['tab', 'info', '--tab', 'closed']],
  ['NO_SUCH_TAB', () => ['git', 'status']],
  ['PLUGIN_UNAVAILABLE', () => ['git', 'status', '--conversation', 'without-tabs']],
  ['UNSUPPORTED', () => ['editor', 'setText', '--tab', tabId, '--ref', 'docv1:s:销售!A1', '--text', '甲']],
  ['NOT_FOUND', () => ['editor', 'setCell', '--tab', tabId, '--sheet', '没有', '--a1', 'A1', '--value', '1']],
])('a command is refused with %s', async (code, args) => {
  expect(await dockCli(env, ...args())).toMatchObject({ ok: false, error: { code } });
});
