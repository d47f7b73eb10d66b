/*
 * Runs tasks that write files and follows those files between the conversation, the page for local
 * files and the cloud drive. A test starts a task, approves it and waits for the answer before it
 * touches the file card, because the file exists only after approval. Results are read from the
 * page or straight from `storedDrive()`. The last test needs the folder `PelvoDevu`, where the
 * uploads of earlier tests end up.
 */
import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { button, chooseForRow, openMyFiles, shown, storedDrive, switchUser } from '../support/drive.ts';
import { computer, control, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, startTask } from '../support/person.ts';

setUpJourney();

test('the agent uploads through the drive server, which refuses a request without the token', async () => {
  const path = join(computer.dir, '周报.txt');
  await writeFile(path, '本周');
  await startTask(page, `把 \`${path}\` 存到云空间`);
  await approve(page);
  await shown('文件已经存到云空间。');
  // The size counts bytes: two Chinese characters of three UTF-8 bytes each make 6.
  expect(storedDrive().find('PelvoDevu/周报.txt')).toMatchObject({ size: 6 });

  // The address comes from the log, and the request goes out without a token, so it has to end in
  // a 401 and not in a listing.
  const address = /云盘代理已监听 (127[\d.:]+)/.exec(await computer.log())?.[1];
  const response = await fetch(`http://${address}/drive/space`);
  expect([response.status, await response.json()]).toMatchObject([401, { error: { code: 'SKILL_TOKEN_INVALID' } }]);
});

test('what a conversation produced is listed as a local file, can be uploaded, and leads back to it', async () => {
  await startTask(page, '写文件 总结.md');
  await approve(page);
  await shown('已经写好');
  await page.getByTestId('file-card').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '上传到云空间' }).click();
  await shown('已上传「总结.md」到云空间「PelvoDevu」');
  await openMyFiles();
  await page.getByRole('tab', { name: '本地文件' }).click();
  // Full-width capitals and swapped words: the row is found only if the search ignores width, case
  // and word order.
  await page.getByRole('searchbox', { name: '搜索文件' }).fill('ＭＤ 总结');
  await chooseForRow('总结.md', '上传到云空间');
  // The upload from the file card has already taken 总结.md, so this one gets a number.
  await shown('另存为「总结 (1).md」');
  expect(storedDrive().find('PelvoDevu/总结 (1).md')).toBeDefined();
  await chooseForRow('总结.md', '打开所在任务');
  await page.getByTestId('chat-answer').filter({ hasText: '已经写好' }).waitFor();
});

test('a link to a file that is open leads to its tab', async () => {
  await startTask(page, '写文件 明细.md');
  await approve(page);
  await shown('已经写好');
  const path = (await page.getByTestId('file-card').getAttribute('title'))!;
  await ask(page, '写文件 目录.md');
  await approve(page);
  await page.getByTestId('file-card').nth(1).waitFor();
  // The link is relative, so the file has to stay in the folder of 明细.md, which is known from the
  // card's title.
  await writeFile(join(dirname(path), '目录.md'), '[看明细](明细.md)');
  await openMyFiles();
  // The tab that was used last.
  await page.getByRole('table').getByText('写文件 明细.md').first().waitFor();
  const row = (name: string) => page.getByRole('table').getByRole('button', { name, exact: true });
  for (const name of ['明细.md', '目录.md']) await row(name).click();
  await page.getByRole('link', { name: '看明细' }).click();
  const tab = page.getByRole('region', { name: '文件预览' }).getByRole('button', { name: '明细.md', exact: true });
  // 目录.md was opened last, so this mark can come only from the link. The count then shows that no
  // second tab was opened.
  await tab.and(page.locator('[aria-current]')).waitFor();
  expect(await tab.count()).toBe(1);
});

test('open files with the same name show their folders', async () => {
  await startTask(page, '写文件 三班/名单.md');
  await approve(page);
  await shown('已经写好');
  await ask(page, '写文件 五班/名单.md');
  await approve(page);
  await page.getByTestId('file-card').nth(1).waitFor();
  await openMyFiles();
  await page.getByRole('tab', { name: '本地文件' }).click();
  const rows = page.getByRole('table').getByRole('button', { name: '名单.md', exact: true });
  for (const index of [0, 1]) await rows.nth(index).click();
  const preview = page.getByRole('region', { name: '文件预览' });
  for (const name of ['三班/名单.md', '五班/名单.md'])
    await preview.getByRole('button', { name, exact: true }).waitFor();
});

test('cancelling the upload of a file card is no failure', async () => {
  await page.getByRole('button', { name: '新建任务' }).click();
  await startTask(page, '写文件 草稿.md');
  await approve(page);
  await shown('已经写好');
  control.drive.nextRangeFaults = ['silent'];
  await page.getByTestId('file-card').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '上传到云空间' }).click();
  // An empty list means that a request has met the fault, so the upload is under way when it is
  // cancelled.
  await expect.poll(() => control.drive.nextRangeFaults).toEqual([]);
  await openMyFiles();
  await button('取消上传').click();
  const cancelled = page.getByTestId('transfer-card').filter({ hasText: '文件已取消上传' });
  await cancelled.waitFor();
  // Counting after the card has gone gives a wrong failure message time to appear.
  await cancelled.waitFor({ state: 'detached' });
  expect(await page.getByText('文件上传失败').count()).toBe(0);
});

test("the next user doesn't see the drive", async () => {
  await openMyFiles();
  await page.getByRole('tab', { name: '云空间' }).click();
  await button('PelvoDevu').waitFor();
  await switchUser('other');
  await openMyFiles();
  await shown('这个文件夹是空的');
});
