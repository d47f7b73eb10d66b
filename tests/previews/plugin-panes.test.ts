/*
 * Opens PDF, Word, CSV, Excel and git content in the dock plug-ins of a running page, and checks
 * what the panes show after files on disk change. The page and the `files` folder are shared, and
 * state carries over: the first code review test creates the repository with its branches `main`
 * and `next`, and the later two commit what their predecessor left behind. These three need the
 * written order.
 */
import { execFileSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { xlsxOf } from '#shared/workbook/testing/xlsx';
import { audit } from '../support/audit.ts';
import { page, setUpJourney } from '../support/journey.ts';
import { copiedCells, copiedText, LinkedFiles } from './linked-files.ts';
import { docxOf, pdfOf } from './pane-fixtures.ts';

let files: LinkedFiles;

const review = () => page.getByTestId('code-review');
/**
 * The identity goes with each call, so commits work where git has no user configured. The call
 * blocks until git ends and throws if it fails, so the next step finds the repository changed.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=小林', '-c', 'user.email=lin@example.com', ...args], { cwd: files.folder });

setUpJourney();
beforeAll(async () => {
  // The choice of plug-ins has to be stored before the reload, so that the page starts with it.
  await page.evaluate(() => localStorage.setItem('zarn.dockPluginEnabled', '["pdf","word","excel","git"]'));
  await page.reload();
  files = await LinkedFiles.start(page);
});

test('the PDF and Word plug-ins show their files and reload them', async () => {
  await files.open('报告.pdf', pdfOf(['第一稿']));
  await page.getByText('第一稿').waitFor();
  expect(await files.preview.count()).toBe(0);
  await files.rewrite('报告.pdf', pdfOf(['第二稿']), page.getByText('第二稿'));

  await files.open('合同.docx', docxOf('<w:p><w:r><w:t>付款条款</w:t></w:r></w:p>'));
  await page.getByText('付款条款').waitFor();
  expect(await files.preview.count()).toBe(0);
});

test('the Excel plug-in shows a long CSV file as a table', async () => {
  // The comma inside the quotes must not split the field. Amounts grow by 7, so the last row,
  // index 5999, has 8000000000 + 41993 = 8000041993.
  const rows = Array.from({ length: 6000 }, (_, index) => `"华东, ${index + 1}",${8_000_000_000 + index * 7}`);
  await files.open('销售.csv', ['地区,金额', ...rows].join('\r\n'));
  const grid = page.getByRole('grid', { name: '销售.csv' });
  // Row 1 holds the headings, so row 3 is the data row with index 1.
  const amount = grid.locator('[aria-rowindex="3"][aria-colindex="2"]');
  expect(await amount.textContent()).toBe('8000000007');
  expect(await amount.evaluate((cell) => cell.scrollWidth <= cell.clientWidth)).toBe(true);
  await page.getByText('文件共约 6001 行，已截断显示前 5000 行').waitFor();
  await audit('CSV table');
  expect(await copiedCells(page, [2, 2], [4, 2])).toBe('8000000000\n8000000007\n8000000014');
  await grid.getByText('地区').click();
  await page.keyboard.press('Control+a');
  // The copy reaches row 6000 although the table still stops at 5000.
  expect(await copiedText(page)).toMatch(/^地区\t金额\n华东, 1\t8000000000\n.*\n华东, 6000\t8000041993$/s);
  await page.getByRole('button', { name: '显示更多' }).click();
  await page.getByText('已截断').waitFor({ state: 'detached' });
  // The parent scrolls, and the grid's full height takes it to the end. Few of the 6001 rows are
  // in the document at once.
  await grid.evaluate(({ parentElement, clientHeight }) => parentElement!.scrollTo(0, clientHeight));
  await grid.getByRole('gridcell', { name: '华东, 6000' }).waitFor();
  expect(await grid.getByRole('row').count()).toBeLessThan(100);
});

test('the Excel plug-in leaves the reader on their sheet when the workbook changes', async () => {
  // The cell text ends with the number of sheets, so `二月 3` can only come from the second
  // workbook. There 二月 has moved from second to third place: a pane that kept the position would
  // show 一月.
  const workbook = (...names: string[]) => xlsxOf(names.map((name) => ({ name, rows: [[`${name} ${names.length}`]] })));
  await files.open('月报.xlsx', workbook('一月', '二月'));
  await page.getByRole('tab', { name: '二月' }).click();
  await files.rewrite('月报.xlsx', workbook('汇总', '一月', '二月'), page.getByRole('gridcell', { name: '二月 3' }));
});

test('the code review pane follows the changes and asks the agent for a review', async () => {
  const source = Array.from({ length: 120 }, (_, index) => `const line${index + 1} = ${index};`).join('\n');
  const pane = review();
  await page.getByRole('button', { name: '新建标签页' }).click();
  await page.getByRole('button', { name: '代码审查' }).click();
  await pane.getByText('不是 git 仓库').waitFor();

  await files.write('src/main.js', source);
  git('init', '--quiet', '--initial-branch=main');
  await pane.getByRole('button', { name: '刷新' }).click();
  await pane.getByTitle('src/main.js').getByText('新增').waitFor();
  expect(await pane.getByTitle('切换分支').count()).toBe(0);
  git('add', '.');
  git('commit', '--quiet', '-m', '初稿');
  git('branch', 'next');
  await pane.getByRole('button', { name: '刷新' }).click();
  await pane.getByText('没有未提交的变更').waitFor();
  await pane.getByRole('button', { name: 'main' }).click();
  await page.getByRole('menuitem', { name: 'next' }).click();
  await pane.getByRole('button', { name: 'next' }).waitFor();

  // U+202E, which reverses the direction of text, has to appear as a visible code. The line is
  // number 121, after the 120 of `source`.
  await files.write('src/main.js', `${source}\nexport {}; //\u202E\n`);
  await files.write('a.txt', '新文件\n');
  await pane.getByTitle('a.txt').getByText('新增').waitFor();
  await pane.getByTitle('src/main.js').click();
  const added = pane.locator('[data-tone="add"]').filter({ hasText: 'export {};' });
  await added.waitFor();
  await audit('code review');
  expect(await pane.getByText('const line1 = 0;').count()).toBe(0);
  await pane.getByRole('button', { name: '完整文件' }).click();
  await pane.getByText('const line1 = 0;').first().waitFor();
  expect(await added.textContent()).toBe('121export {}; //[U+202E]');

  await pane.getByRole('button', { name: '开始审查' }).click();
  await page.getByTestId('chat-page').getByText('变更文件：a.txt、main.js').first().waitFor();
});

test('the code review pane keeps the file that is read, and copies one side of it', async () => {
  const pane = review();
  // The test before leaves `main.js` and `a.txt` uncommitted. Nobody clicks refresh here: the pane
  // has to notice the commit itself.
  git('add', '.');
  git('commit', '--quiet', '-m', '存档');
  await pane.getByText('没有未提交的变更').waitFor();
  await files.write('src/main.js', 'one\n\ntwo\n');
  const half = (text: string) => pane.locator('[data-tone="add"]').filter({ hasText: text });
  await half('one').waitFor();
  // With `main.js` these make 201 files, while the opened file has to stay in view.
  for (let index = 0; index < 200; index += 1) await files.write(`modules/${index}.js`, '');
  await pane.getByText('201 个文件').waitFor();
  const rows = pane.getByRole('group', { name: '变更文件' }).getByRole('button');
  expect(await rows.count()).toBeLessThan(100);

  const [start, end] = [await half('one').boundingBox(), await half('two').boundingBox()];
  // Drags down the added side from the first line to the third. The copy may hold neither line
  // numbers nor removed lines, but must keep the empty line.
  await page.mouse.move(start!.x + 49, start!.y + 10);
  await page.mouse.down();
  await page.mouse.move(end!.x + end!.width - 20, end!.y + 10, { steps: 3 });
  await page.mouse.up();
  expect((await copiedText(page)).trim()).toBe('one\n\ntwo');
  rmSync(join(files.folder, 'modules'), { recursive: true });
  await pane.getByText('1 个文件').waitFor();
});

test('the code review pane lists every kind of change, and a branch switch that would lose one is refused', async () => {
  const pane = review();
  await files.write('计划/旧 名称.md', '一\n二\n三\n四\n');
  await files.write('废弃 说明.txt', '甲\n乙\n');
  git('add', '.');
  git('commit', '--quiet', '-m', '第二稿');
  await pane.getByText('没有未提交的变更').waitFor();

  git('mv', '计划/旧 名称.md', '计划/新 名称.md');
  git('rm', '--quiet', '废弃 说明.txt');
  // Four of five lines stay the same, so git still pairs the new name with the old one and counts
  // one added line.
  await files.write('计划/新 名称.md', '一\n二\n三\n四\n五\n');
  await files.write('新 文件.txt', '新\n');
  await files.write('a.txt', '改过\n');
  const rows = pane.getByRole('group', { name: '变更文件' }).getByRole('button');
  // Sorted, as the order of the list doesn't matter here. The counts add up to the +3-3 awaited
  // below.
  await expect
    .poll(async () => (await rows.allTextContents()).sort())
    .toEqual(['a.txt+1-1', '废弃 说明.txt删除+0-2', '新 名称.md计划+1-0', '新 文件.txt新增+1-0']);
  await pane.getByText('4 个文件+3-3').waitFor();
  await pane.getByTitle('废弃 说明.txt').click();
  await pane.locator('[data-tone="del"]').filter({ hasText: '乙' }).waitFor();

  await pane.getByTitle('切换分支').click();
  // `a.txt` is committed on `next` but not on `main`, and has been edited since, so git refuses
  // the switch rather than lose the edit.
  await page.getByRole('menuitem', { name: 'main' }).click();
  await page.getByText('无法切换分支，请先提交或还原未提交的变更').waitFor();
  expect(await pane.getByTitle('切换分支').textContent()).toBe('next');
  expect(await rows.count()).toBe(4);
});
