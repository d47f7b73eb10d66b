import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { delay } from '#shared/lib/async';
import { browserPane, enterAddress } from '../browser/browser-client.ts';
import { deckOf, partOf } from '../editors/slide-deck.ts';
import { slideEditor } from '../editors/slide-editor.ts';
import { LinkedFiles } from '../previews/linked-files.ts';
import { textShape } from '../previews/slide-fixtures.ts';
import { audit } from '../support/audit.ts';
import { chooseEnvironment } from '../support/cloud-tasks.ts';
import { button, chooseForRow, openMyFiles, saveElsewhere, storedDrive } from '../support/drive.ts';
import { computer, fakeProgram, page, programsDir, setUpJourney } from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { ask, headline } from '../support/person.ts';

// A file that leaves the application has what the user sees, unless they have decided otherwise.

const deck = (title: string) => deckOf([textShape(title, [80, 60, 1120, 120])]);
const titleOf = (file: Buffer) => partOf(file, 'slides/slide1.xml');
const opened = () => join(programsDir(), 'opened');
const question = () => page.getByRole('dialog', { name: '保存修改？' });
const answer = (name: string) => question().getByRole('button', { name, exact: true }).click();

setUpJourney({
  async prepare() {
    await fakeProgram('xdg-open', `cp "$1" '${opened()}' 2> /dev/null || echo "$1" > '${opened()}'`);
    storedDrive().addFile('报价.pptx', deck('报价100'));
  },
});

test.runIf(process.platform === 'linux')('other programs and folders get what is on the screen', async () => {
  const files = await LinkedFiles.start(page);
  const editor = slideEditor(page);
  await files.open('方案.pptx', deck('方案'));
  await editor.append(editor.element('方案'), '一');
  await button('用其他应用打开').click();
  await answer('保存');
  await expect.poll(async () => titleOf(await readFile(opened())), { timeout: 5000 }).toContain('方案一');

  await editor.append(editor.element('方案一'), '二');
  await button('打开所在文件夹').click();
  await answer('取消');
  expect(titleOf(await readFile(opened()))).toContain('方案一');

  // Another view of the file can't show the changes, and says so.
  await button('新建标签页').click();
  await page.getByRole('button', { name: '工作空间文件' }).click();
  await page.getByTestId('project-tree').getByRole('button', { name: '方案.pptx', exact: true }).click();
  await page.getByRole('note').getByText('另一个标签页里有未保存的修改').waitFor();
  await audit('unsaved changes elsewhere');
  await button('在文件管理器中打开').click();
  await answer('保存');
  await expect.poll(() => readFile(opened(), 'utf8')).toContain(files.folder);
  await page.getByRole('note').waitFor({ state: 'detached' });
  await files.preview.getByText('方案一二').first().waitFor();
});

test('a web page gets what is on the screen', async () => {
  const files = await LinkedFiles.start(page);
  const editor = slideEditor(page);
  await files.open('标书.pptx', deck('标书'));
  await editor.append(editor.element('标书'), '定稿');
  await button('新建标签页').click();
  await page.getByTestId('workspace-dock').getByRole('button', { name: '浏览器', exact: true }).click();
  await enterAddress(page, `${computer.development.cloud.web}editor`);
  const canvas = browserPane(page).locator('canvas');
  await canvas.waitFor();
  const { x, y } = (await canvas.boundingBox())!;
  const devTools = await page.context().newCDPSession(page);
  const data = { items: [], files: [join(files.folder, '标书.pptx')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devTools.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 20, data });
  await answer('保存');
  await question().waitFor({ state: 'detached' });
  expect(titleOf(await readFile(join(files.folder, '标书.pptx')))).toContain('标书定稿');
});

test.runIf(process.platform === 'linux')('a download and a copy have what was saved on this computer', async () => {
  const editor = slideEditor(page);
  await openMyFiles();
  await button('报价.pptx').click();
  await editor.append(editor.element('报价100'), '元');
  await editor.save();
  await page.getByText('云空间里还没有').waitFor();
  await button('新建任务').click();
  await page.getByRole('dialog', { name: '保存回云空间？' }).getByRole('button', { name: '稍后再说' }).click();
  await openMyFiles();
  await chooseForRow('报价.pptx', '下载');
  await page.getByTestId('transfer-card').getByText('已下载完成').waitFor();
  // The file manager starts a moment later.
  const downloaded = async () => titleOf(await readFile(join((await readFile(opened(), 'utf8')).trim(), '报价.pptx')));
  await expect.poll(downloaded).toContain('报价100元');

  await chooseForRow('报价.pptx', '复制到');
  await button('复制到这里').click();
  await page.getByText('这份另存为').waitFor();
  const copy = storedDrive().find('报价 (1).pptx')!;
  expect(titleOf(await readFile(storedDrive().contentFile(copy.id)))).toContain('报价100元');
});

test.runIf(process.platform === 'linux')('other programs get what somebody has just saved in the drive', async () => {
  const name = '运费.md';
  const openedText = () => readFile(opened(), 'utf8').catch(() => '');
  const preview = page.getByTestId('file-preview').filter({ visible: true });
  storedDrive().addFile(name, '运费 10');
  await openMyFiles();
  await button(name).click();
  await preview.getByText('运费 10').waitFor();
  await saveElsewhere(name, '运费 20');
  await button('打开所在文件夹').click();
  await expect
    .poll(async () => readFile(join((await openedText()).trim(), name), 'utf8').catch(String))
    .toBe('运费 20');
  await preview.getByText('运费 20').waitFor();

  storedDrive().addFile('旧价.md', '旧价 5');
  await openMyFiles();
  await button('旧价.md').click();
  await preview.getByText('旧价 5').waitFor();
  storedDrive().remove(storedDrive().find('旧价.md')!);
  await button('打开所在文件夹').click();
  await expect
    .poll(async () => readFile(join((await openedText()).trim(), '旧价.md'), 'utf8').catch(String))
    .toBe('旧价 5');

  await chooseForRow(name, '添加到任务');
  await chooseEnvironment(page, '本地');
  await ask(page, '看看');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await page.getByTestId('chat-user').getByRole('button', { name }).click();
  await preview.getByText('运费 20').waitFor();
  await saveElsewhere(name, '运费 30');
  await button('用其他应用打开').click();
  await expect.poll(openedText).toBe('运费 30');
  await saveElsewhere(name, '运费 40');
  await button('重新加载').click();
  await preview.getByText('运费 40').waitFor();
});

test.runIf(process.platform === 'linux')(
  'what another program saves in an outdated copy is kept and sent',
  async () => {
    const storedText = (name: string) => readFile(storedDrive().contentFile(storedDrive().find(name)!.id), 'utf8');
    const preview = page.getByTestId('file-preview').filter({ visible: true });
    storedDrive().addFile('租金.md', '每月 10');
    await openMyFiles();
    await chooseForRow('租金.md', '添加到任务');
    await openMyFiles();
    await button('租金.md').click();
    await button('打开所在文件夹').click();
    const copy = async () => join((await readFile(opened(), 'utf8')).trim(), '租金.md');
    await expect.poll(async () => readFile(await copy(), 'utf8').catch(String)).toBe('每月 10');
    await saveElsewhere('租金.md', '同事的版本');
    await button('刷新').click();
    await preview.getByText('同事的版本').waitFor();
    await writeFile(await copy(), '我的版本');
    await button('保存回云空间').click();
    await preview.getByText('我的版本').waitFor();
    await page.getByRole('dialog', { name: '云空间里的文件已被修改' }).getByRole('button', { name: '另存为' }).click();
    await page.getByText('另存为「租金 (1).md」').waitFor();
    expect([await storedText('租金.md'), await storedText('租金 (1).md')]).toEqual(['同事的版本', '我的版本']);

    // The draft that had the file has the user's version.
    await button('新建任务').click();
    await chooseEnvironment(page, '本地');
    await ask(page, '看看');
    await page.getByTestId('chat-user').getByRole('button', { name: '租金 (1).md' }).click();
    await preview.getByText('我的版本').waitFor();
  },
);

/** Returns the file in the question, and the path of the task's copy. */
async function taskWithFile(name: string, content: string, environment: '本地' | '云端') {
  storedDrive().addFile(name, content);
  await openMyFiles();
  await chooseForRow(name, '添加到任务');
  await chooseEnvironment(page, environment);
  await ask(page, '看看');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const sent = page.getByTestId('chat-user').first().getByRole('button', { name });
  return { sent, copy: (await sent.locator('[title]').first().getAttribute('title'))! };
}

async function changeAndSaveBack(copy: string, content: string): Promise<void> {
  // A new tab starts watching its file only after a moment.
  const isOffered = async () => {
    await writeFile(copy, content);
    return button('保存回云空间').isVisible();
  };
  await expect.poll(isOffered, { interval: 1000 }).toBe(true);
  await button('保存回云空间').click();
}

test.each(['本地', '云端'] as const)('a task gets what is changed in its drive file later: %s', async (environment) => {
  const name = `预算${environment}.md`;
  const { sent, copy } = await taskWithFile(name, '总额 100', environment);
  await saveElsewhere(name, '总额 3000');
  const input = page.getByRole('textbox', { name: '任务描述' });
  await input.blur();
  await input.focus();
  await expect.poll(() => readFile(copy, 'utf8')).toBe('总额 3000');
  if (environment === '云端') {
    await input.getByText(name).waitFor();
    await ask(page, '改好了，请重算');
    await page.getByTestId('chat-answer').last().getByText(`已收到附件：${name}`).waitFor();
  }

  // What is changed in the task can be saved to where it came from.
  await sent.click();
  await page.getByTestId('file-preview').getByText('总额 3000').filter({ visible: true }).waitFor();
  await changeAndSaveBack(copy, '总额 4000');
  const stored = () => readFile(storedDrive().contentFile(storedDrive().find(name)!.id), 'utf8');
  await expect.poll(stored).toBe('总额 4000');
  await button('保存回云空间').waitFor({ state: 'detached' });
});

test.runIf(process.platform === 'linux')(
  'what another program saves in a copy that was renewed under it replaces no version unasked',
  async () => {
    const { sent, copy } = await taskWithFile('餐费.md', '午餐 20', '本地');
    await sent.click();
    await button('用其他应用打开').click();
    await expect.poll(() => readFile(opened(), 'utf8')).toBe('午餐 20');
    await saveElsewhere('餐费.md', '午餐 25');
    await button('重新加载').click();
    await page.getByTestId('file-preview').getByText('午餐 25').filter({ visible: true }).waitFor();
    await changeAndSaveBack(copy, '午餐 20，晚餐 30');
    await page.getByRole('dialog', { name: '云空间里的文件已被修改' }).getByRole('button', { name: '另存为' }).click();
    await page.getByText('已保存回云空间：「餐费 (1).md」').waitFor();
    expect(await readFile(storedDrive().contentFile(storedDrive().find('餐费.md')!.id), 'utf8')).toBe('午餐 25');
  },
);

test.each(['本地', '云端'] as const)(
  'a drive file is renewed for a user who stays in the composer: %s',
  async (environment) => {
    const name = `运价${environment}.md`;
    const { copy } = await taskWithFile(name, '每公里 10', environment);
    const input = page.getByRole('textbox', { name: '任务描述' });
    await input.click();
    if (environment === '本地') await page.keyboard.insertText('慢慢');
    // What the focus has begun ends before the colleague saves.
    await delay(500);
    await saveElsewhere(name, '每公里 12');
    await page.keyboard.insertText('重算');
    if (environment === '云端') await input.getByText(name).waitFor();
    await page.keyboard.press('Enter');
    if (environment === '本地') await page.getByText('第  1 秒').waitFor();
    else await page.getByTestId('chat-answer').last().getByText(`已收到附件：${name}`).waitFor();
    expect(await readFile(copy, 'utf8')).toBe('每公里 12');
    if (environment === '本地') await button('停止').click();
  },
);

test('a drive file is not replaced while the agent works on its copy', async () => {
  storedDrive().addFile('价目.md', '单价 100');
  await openMyFiles();
  await chooseForRow('价目.md', '添加到任务');
  await chooseEnvironment(page, '本地');
  await ask(page, '慢慢核对');
  const sent = page.getByTestId('chat-user').getByRole('button', { name: '价目.md' });
  const copy = (await sent.locator('[title]').first().getAttribute('title'))!;
  await page.getByText('第  1 秒').waitFor();
  await saveElsewhere('价目.md', '单价 120');
  const input = page.getByRole('textbox', { name: '任务描述' });
  await input.blur();
  await input.focus();
  await page.getByText('第  5 秒').waitFor();
  expect(await readFile(copy, 'utf8')).toBe('单价 100');
  await button('停止').click();
  await expect.poll(() => readFile(copy, 'utf8')).toBe('单价 120');
});

test.runIf(process.platform === 'linux')('other programs get the newest version while a cloud task runs', async () => {
  storedDrive().addFile('排期.md', '周三');
  await openMyFiles();
  await chooseForRow('排期.md', '添加到任务');
  await chooseEnvironment(page, '云端');
  await ask(page, '慢慢核对');
  await page.getByText('第  1 秒').waitFor();
  await page.getByTestId('chat-user').getByRole('button', { name: '排期.md' }).click();
  await saveElsewhere('排期.md', '周四');
  await button('用其他应用打开').click();
  await expect.poll(() => readFile(opened(), 'utf8')).toBe('周四');
  await button('停止').click();
});

test('a queued message finds what was changed in a drive file during the turn before it', async () => {
  storedDrive().addFile('库存.md', '剩 5 件');
  await openMyFiles();
  await chooseForRow('库存.md', '添加到任务');
  await chooseEnvironment(page, '本地');
  const answer = holdModel();
  await ask(page, '核对');
  const sent = page.getByTestId('chat-user').getByRole('button', { name: '库存.md' });
  const copy = (await sent.locator('[title]').first().getAttribute('title'))!;
  await ask(page, '慢慢再核对');
  await page.getByTestId('composer-queued').waitFor();
  await saveElsewhere('库存.md', '剩 3 件');
  answer();
  await page.getByText('第  1 秒').waitFor();
  expect(await readFile(copy, 'utf8')).toBe('剩 3 件');
});
