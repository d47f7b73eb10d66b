import { access, mkdir, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { DELETE_TOPICS_EVENT } from '#shared/mirror/protocol';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { audit } from '../support/audit.ts';
import { computer, control, fakeProgram, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney({ prepare: () => fakeProgram('xdg-open', `echo "$1" >> "${join(computer.dir, 'opened')}"`) });

const group = () => page.getByRole('region', { name: '项目' });
const task = () => group().getByRole('link', { name: '你好' });
const missing = () => page.getByRole('dialog', { name: '工作空间 项目' });
let folder: string;

beforeAll(async () => {
  folder = join(computer.dir, '项目');
  await mkdir(folder);
  await page.evaluate((path) => zarn.workspaces.create('项目', path), folder);
  await page.reload();
  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name: '项目' }).click();
  await startTask(page, '你好');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

const mark = () => group().getByTitle('项目（文件夹已不存在）');

async function openFolderOf(name: string): Promise<void> {
  await page.getByRole('region', { name }).getByRole('button', { name: '工作空间菜单' }).click();
  await page.getByRole('menuitem', { name: '打开文件夹' }).click();
}

/** What happens when the user comes back from another window. */
const focusWindow = () => page.evaluate(() => window.dispatchEvent(new Event('focus')));

test('the folder of a workspace opens from its menu', async () => {
  await openFolderOf('项目');
  await expect.poll(() => readFile(join(computer.dir, 'opened'), 'utf8').catch(() => '')).toBe(`${folder}\n`);
});

test('a task whose folder is gone is found and read, and its next question offers to create the folder', async () => {
  await page.getByRole('button', { name: '新建任务' }).click();
  await rename(folder, `${folder}（拔出）`);
  await openFolderOf('项目');
  await missing().getByRole('button', { name: '取消' }).click();
  await mark().waitFor();
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  await page.getByRole('textbox', { name: '搜索任务和聊天记录' }).fill('你好');
  await page.getByTestId('search-hit').first().click();
  await headline(page).filter({ hasText: '已完成' }).waitFor();

  await rename(`${folder}（拔出）`, folder);
  await focusWindow();
  await mark().waitFor({ state: 'detached' });

  await rm(folder, { recursive: true });
  await ask(page, '继续');
  await missing().getByText(folder, { exact: true }).waitFor();
  await missing().getByRole('button', { name: '重新创建目录' }).click();
  await missing().waitFor({ state: 'detached' });
  await access(folder);
  await page.getByRole('button', { name: '立即发送' }).click();
  await page.getByTestId('chat-headline').filter({ hasText: '已完成' }).nth(1).waitFor();
});

test('a question is not sent while the folder has another name, and stays where it was typed', async () => {
  const closeDialog = async () => {
    await missing().waitFor();
    await audit('missing folder');
    await page.keyboard.press('Escape');
    await missing().waitFor({ state: 'detached' });
  };
  await rename(folder, `${folder}（旧）`);
  await ask(page, '写文件：新.txt');
  await closeDialog();
  await page.getByRole('button', { name: '新建任务' }).click();
  await ask(page, '从首页问');
  await closeDialog();
  await expect.poll(() => page.getByRole('textbox', { name: '任务描述' }).innerText()).toContain('从首页问');
  await expect(access(folder)).rejects.toThrow();

  await rename(`${folder}（旧）`, folder);
  await task().click();
  await page.getByRole('button', { name: '立即发送' }).click();
  await approve(page);
  await expect
    .poll(() =>
      access(join(folder, '新.txt')).then(
        () => true,
        () => false,
      ),
    )
    .toBe(true);
});

test('a folder of the application that was missing for a while is not deleted without a word', async () => {
  const { hostPath } = await page.evaluate(() => zarn.workspaces.create('外接盘'));
  await page.reload();
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name: '外接盘', exact: true }).click();
  await ask(page, '盘上的任务');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  await rename(hostPath, `${hostPath}（拔出）`);
  await openFolderOf('外接盘');
  await page.getByRole('dialog', { name: '工作空间 外接盘' }).getByRole('button', { name: '取消' }).click();

  await rename(`${hostPath}（拔出）`, hostPath);
  await page.getByRole('region', { name: '外接盘' }).getByRole('button', { name: '工作空间菜单' }).click();
  await page.getByRole('menuitem', { name: '从列表移除' }).click();
  const dialog = page.getByRole('dialog', { name: '移除工作空间' });
  await dialog.getByText('会连同其中的文件一起删除').waitFor();
  await dialog.getByRole('button', { name: '移除' }).click();
  await dialog.waitFor({ state: 'detached' });
});

test('a workspace whose folder is missing is removed with its tasks, which stay away and also leave the cloud', async () => {
  const { faults } = control.reports;
  faults[DELETE_TOPICS_EVENT] = 'close';
  await rm(folder, { recursive: true });
  await openFolderOf('项目');
  await missing().getByRole('button', { name: '从列表移除' }).click();
  const dialog = page.getByRole('dialog', { name: '移除工作空间' });
  await dialog.getByText('其中 1 个任务的对话记录会一并删除，无法恢复。').waitFor();
  await dialog.getByRole('button', { name: '移除' }).click();
  // An open dialog hides the page's elements from searches by role.
  await dialog.waitFor({ state: 'detached' });
  await group().waitFor({ state: 'detached' });
  await restartApp();
  await page.getByText('还没有任务').waitFor();
  expect(await page.evaluate(() => zarn.chat.listConversations())).toMatchObject({ conversations: [] });
  delete faults[DELETE_TOPICS_EVENT];
  await restartApp();
  const topics = () => computer.development.cloud.topics.list(ACCOUNTS[0].uid);
  await expect.poll(() => new Set(topics().map(({ status }) => status))).toEqual(new Set(['deleted']));
});
