import { execFileSync } from 'node:child_process';
import { beforeAll, expect, test } from 'vitest';
import { audit } from '../support/audit.ts';
import { page, setUpJourney } from '../support/journey.ts';
import { LinkedFiles } from './linked-files.ts';
import { docxOf, pdfOf } from './pane-fixtures.ts';

let files: LinkedFiles;

setUpJourney();
beforeAll(async () => {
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
  const rows = Array.from({ length: 6000 }, (_, index) => `"华东, ${index + 1}",${index * 7}`);
  await files.open('销售.csv', ['地区,金额', ...rows].join('\r\n'));
  const grid = page.getByRole('grid', { name: '销售.csv' });
  expect(await grid.locator('[aria-rowindex="3"][aria-colindex="2"]').textContent()).toBe('7');
  await page.getByText('文件共约 6001 行，已截断显示前 5000 行').waitFor();
  await audit('CSV table');
  await page.getByRole('button', { name: '显示更多' }).click();
  await page.getByText('已截断').waitFor({ state: 'detached' });
  await grid.evaluate(({ parentElement, clientHeight }) => parentElement!.scrollTo(0, clientHeight));
  await grid.getByRole('gridcell', { name: '华东, 6000' }).waitFor();
  expect(await grid.getByRole('row').count()).toBeLessThan(100);
});

test('the code review pane follows the changes and asks the agent for a review', async () => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=小林', '-c', 'user.email=lin@example.com', ...args], { cwd: files.folder });
  const source = Array.from({ length: 120 }, (_, index) => `const line${index + 1} = ${index};`).join('\n');
  const pane = page.getByTestId('code-review');
  await page.getByRole('button', { name: '新建标签页' }).click();
  await page.getByRole('button', { name: '代码审查' }).click();
  await pane.getByText('不是 git 仓库').waitFor();

  await files.write('src/main.js', source);
  git('init', '--quiet', '--initial-branch=main');
  git('add', '.');
  git('commit', '--quiet', '-m', '初稿');
  git('branch', 'next');
  await pane.getByRole('button', { name: '刷新' }).click();
  await pane.getByText('没有未提交的变更').waitFor();
  await pane.getByRole('button', { name: 'main' }).click();
  await page.getByRole('menuitem', { name: 'next' }).click();
  await pane.getByRole('button', { name: 'next' }).waitFor();

  await files.write('src/main.js', `${source}\nexport {};\n`);
  await files.write('a.txt', '新文件\n');
  await pane.getByTitle('a.txt').getByText('新增').waitFor();
  await pane.getByTitle('src/main.js').click();
  const added = pane.locator('[data-tone="add"]').filter({ hasText: 'export {};' });
  await added.waitFor();
  await audit('code review');
  expect(await pane.getByText('const line1 = 0;').count()).toBe(0);
  await pane.getByRole('button', { name: '完整文件' }).click();
  await pane.getByText('const line1 = 0;').first().waitFor();
  expect(await added.textContent()).toBe('121export {};');

  await pane.getByRole('button', { name: '开始审查' }).click();
  await page.getByTestId('chat-page').getByText('变更文件：a.txt、main.js').first().waitFor();
});
