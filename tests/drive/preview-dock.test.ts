/*
 * Edits drive files in the preview dock and checks that no change is lost or overwrites another
 * without a question. A change passes through two stages: unsaved in the editor, then saved on
 * this computer but missing in the cloud. 保存修改？ asks about the first, 保存回云空间？ about the second,
 * and a third dialog appears when the cloud has a different version. `saveElsewhere` and direct
 * changes to `storedDrive()` play another user, and the slide text in the stored file shows what
 * arrived.
 */
import { readFile } from 'node:fs/promises';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { DRIVE_UPLOAD_PATH } from '#shared/drive/protocol';
import { deckOf, partOf } from '../editors/slide-deck.ts';
import { slideEditor } from '../editors/slide-editor.ts';
import { paragraph, richDocument, textOf, wordPane } from '../editors/word-files.ts';
import { textShape } from '../previews/slide-fixtures.ts';
import { audit } from '../support/audit.ts';
import { button, openMyFiles, saveElsewhere, storedDrive } from '../support/drive.ts';
import { control, page, restartApp, setUpJourney } from '../support/journey.ts';

const deck = (title: string) => deckOf([textShape(title, [80, 60, 1120, 120])]);
const stored = (name: string) => readFile(storedDrive().contentFile(storedDrive().find(name)!.id));
/**
 * Looks in the table only, because an open file has a tab with the same name.
 */
const open = (name: string) => page.getByRole('table').getByRole('button', { name, exact: true }).click();
const answer = (name: string) =>
  page.getByRole('dialog', { name: '保存修改？' }).getByRole('button', { name, exact: true }).click();

setUpJourney({
  async prepare() {
    const drive = storedDrive();
    drive.addFile('汇报.pptx', deck('季度总结'));
    drive.addFile('方案.pptx', deck('初稿'));
    drive.addFile('合同.docx', richDocument(paragraph('第一条')));
    drive.addFile('说明.md', '# 使用说明');
    // The script changes the address when it runs, so the address alone proves that it ran.
    drive.addFile('网页.html', '<meta charset="utf-8"><h1>你好</h1><script>location.hash = "ran"</script>');
  },
});

beforeEach(openMyFiles);

test('unsaved changes survive a change of tab, are saved back, and are not lost without asking', async () => {
  const editor = slideEditor(page);
  await open('汇报.pptx');
  await editor.append(editor.element('季度总结'), '定稿');
  await editor.state.getByText('未保存').waitFor();
  // The deck goes to the background with an unsaved change, which must still be there on return.
  await open('说明.md');
  await page.getByRole('heading', { name: '使用说明' }).waitFor();
  await open('汇报.pptx');
  await audit('editor in my files');
  // Three ways to leave: closing the tab, closing the dock, and going to another page. The
  // question comes for each, and 取消 keeps the editor as it was.
  for (const leave of ['关闭 汇报.pptx', '关闭预览', '新建任务']) {
    await page.getByRole('button', { name: leave }).click();
    await answer('取消');
  }
  await page.keyboard.press('Control+w');
  await answer('取消');
  // Works on the unsaved change directly: it is saved and uploaded in one step, with no save
  // before.
  await button('保存回云空间').click();
  await page.getByTestId('transfer-card').getByText('已成功上传').waitFor();
  expect(partOf(await stored('汇报.pptx'), 'slides/slide1.xml')).toContain('季度总结定稿');

  await editor.append(editor.element('季度总结'), '再改');
  await editor.state.getByText('未保存').waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  await answer('不保存');
  await page.getByTestId('home-page').waitFor();
});

test('what was saved here is shown again, and replaces nothing that was saved elsewhere', async () => {
  const editor = slideEditor(page);
  const conflict = page.getByRole('dialog', { name: '云空间里的文件已被修改' });
  const titleOf = async (name: string) => partOf(await stored(name), 'slides/slide1.xml');
  await open('方案.pptx');
  await editor.append(editor.element('初稿'), '上午改');
  // This saves on the computer only. The cloud keeps the old slide, as the check after 稍后再说 shows.
  await editor.save();
  await page.getByText('云空间里还没有').waitFor();
  await audit('changes that the cloud lacks');
  const question = page.getByRole('dialog', { name: '保存回云空间？' });
  await page.getByRole('button', { name: '新建任务' }).click();
  await question.getByRole('button', { name: '稍后再说' }).click();
  await page.getByTestId('home-page').waitFor();
  expect(await titleOf('方案.pptx')).not.toContain('上午改');

  // Now both sides have changed since the file was opened, so an upload can't simply replace the
  // stored version.
  await saveElsewhere('方案.pptx', deck('同事的版本'));
  await openMyFiles();
  await open('方案.pptx');
  // The local version comes back, not the colleague's, together with a warning that there is
  // another one.
  await editor.element('初稿上午改').waitFor();
  await page.getByText('也在别处修改过').waitFor();
  await button('保存回云空间').click();
  await audit('changed in the cloud');
  await conflict.getByRole('button', { name: '另存为' }).click();
  await page.getByText('另存为「方案 (1).pptx」').waitFor();
  expect(await titleOf('方案.pptx')).toContain('同事的版本');
  expect(await titleOf('方案 (1).pptx')).toContain('初稿上午改');

  // The tab now belongs to the new file, whose version is known.
  await editor.append(editor.element('初稿上午改'), '定稿');
  await editor.state.getByText('未保存').waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  // One answer saves the change and uploads it. No conflict is expected, as nobody else has
  // touched the new file.
  await answer('保存回云空间');
  await page.getByTestId('home-page').waitFor();
  expect(await titleOf('方案 (1).pptx')).toContain('初稿上午改定稿');

  await openMyFiles();
  await open('方案 (1).pptx');
  await editor.append(editor.element('初稿上午改定稿'), '二');
  await editor.state.getByText('未保存').waitFor();
  // The other version arrives while the change here is unsaved, so the conflict comes up only
  // during the upload on leaving.
  await saveElsewhere('方案 (1).pptx', deck('另一台电脑的版本'));
  await page.getByRole('button', { name: '新建任务' }).click();
  await answer('保存回云空间');
  // Cancelling the conflict doesn't leave the page. The user is back at the question before it and
  // can choose again, this time to overwrite.
  await conflict.getByRole('button', { name: '取消' }).click();
  await page.getByText('也在别处修改过').waitFor();
  await question.getByRole('button', { name: '保存回云空间' }).click();
  await conflict.getByRole('button', { name: '覆盖' }).click();
  await page.getByTestId('home-page').waitFor();
  expect(await titleOf('方案 (1).pptx')).toContain('初稿上午改定稿二');

  await openMyFiles();
  await open('方案 (1).pptx');
  await editor.append(editor.element('初稿上午改定稿二'), '误改');
  await editor.save();
  await saveElsewhere('方案 (1).pptx', deck('最终版本'));
  await button('刷新').click();
  // The first click only opens a question, and the second gives up the change. After that the
  // cloud's version is loaded.
  await button('放弃修改并重新加载').click();
  await button('放弃修改').click();
  await editor.element('最终版本').waitFor();
  await page.getByText('云空间里还没有').waitFor({ state: 'detached' });

  // Also if nobody else has changed the file.
  await editor.append(editor.element('最终版本'), '手误');
  await editor.save();
  await button('放弃修改并重新加载').click();
  // Cancelling must leave the edited text in place, which the next wait checks.
  await page.getByRole('dialog', { name: '放弃修改？' }).getByRole('button', { name: '取消' }).click();
  await editor.element('最终版本手误').waitFor();
  await button('放弃修改并重新加载').click();
  await audit('giving up changes');
  await button('放弃修改').click();
  // 最终版本 is also the beginning of the edited text, so the edited one has to be gone before the
  // plain one proves anything.
  await editor.element('最终版本手误').waitFor({ state: 'detached' });
  await editor.element('最终版本').waitFor();
  await page.getByText('云空间里还没有').waitFor({ state: 'detached' });
});

test('after a failed upload, the question names only what the cloud still lacks', async () => {
  const editor = slideEditor(page);
  for (const name of ['甲方', '乙方']) {
    storedDrive().addFile(`${name}.pptx`, deck(name));
    await button('刷新').click();
    await open(`${name}.pptx`);
    await editor.append(editor.element(name), '定稿');
    await editor.state.getByText('未保存').waitFor();
  }
  // One fault for two uploads: 甲方 fails, and 乙方 must go through all the same.
  control.drive.nextRangeFaults = [500];
  await page.getByRole('button', { name: '新建任务' }).click();
  await answer('保存回云空间');
  const question = page.getByRole('dialog', { name: '保存回云空间？' });
  await question.getByText('云空间里的「甲方.pptx」还没有这些修改').waitFor();
  expect(partOf(await stored('乙方.pptx'), 'slides/slide1.xml')).toContain('乙方定稿');
  await question.getByRole('button', { name: '稍后再说' }).click();
});

test('a file that arrives late waits until the user has finished a text in another tab', async () => {
  // 8192 characters of three bytes are 24 KB, at least 1.5 seconds at the speed set below. Typing
  // 30 characters with a pause of 100 ms takes about 3 seconds, so the file can arrive in the
  // middle of it.
  storedDrive().addFile('迟到.md', '长'.repeat(8 * 1024));
  storedDrive().addFile('先开.pptx', deck('先开'));
  const editor = slideEditor(page);
  await button('刷新').click();
  control.drive.bytesPerSecond = 16 * 1024;
  // Runs also when the test fails. `beforeEach` doesn't reset the speed here, so later tests would
  // stay slow.
  onTestFinished(() => void delete control.drive.bytesPerSecond);
  await open('迟到.md');
  await open('先开.pptx');
  await editor.element('先开').dblclick();
  const text = '一二三四五六七八九十'.repeat(3);
  await page.keyboard.type(text, { delay: 100 });
  await page.getByText('长长长').first().waitFor();
  await page.getByRole('region', { name: '文件预览' }).getByRole('button', { name: '先开.pptx', exact: true }).click();
  // The text must be complete: had the late file come to the front during typing, the rest of the
  // keys would have missed the slide.
  await editor.element(text).waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  await answer('不保存');
});

test('a user who waits too long for an upload can stay', async () => {
  storedDrive().addFile('通知.pptx', deck('通知'));
  const editor = slideEditor(page);
  await button('刷新').click();
  await open('通知.pptx');
  await editor.append(editor.element('通知'), '定稿');
  await editor.state.getByText('未保存').waitFor();
  let answerUpload = () => {};
  // Holds the upload until `answerUpload` is called. The promise runs its function at once, so the
  // variable is set before anything can use it.
  control.delays[DRIVE_UPLOAD_PATH] = new Promise((resolve) => (answerUpload = resolve));
  // Playwright dismisses browser dialogs by itself unless there is a listener, so an empty one
  // leaves them alone.
  page.on('dialog', () => undefined);
  await page.evaluate('void zarn.window.close()');
  await answer('保存回云空间');
  await page.getByTestId('transfer-card').getByText('正在上传').waitFor();
  // The question is still open while the upload hangs, and 取消 keeps the window.
  await answer('取消');
  // Removed before the upload is released, so that the next one isn't held up.
  delete control.delays[DRIVE_UPLOAD_PATH];
  answerUpload();
  await page.getByTestId('transfer-card').getByText('已成功上传').waitFor();
  // The finished upload counts as the known version, so another change can be saved back without a
  // conflict.
  await editor.append(editor.element('通知定稿'), '二');
  await editor.save();
  await button('保存回云空间').click();
  await expect.poll(async () => partOf(await stored('通知.pptx'), 'slides/slide1.xml')).toContain('通知定稿二');
});

test('a user who closes the window over the question about another version is asked again', async () => {
  storedDrive().addFile('议程.pptx', deck('议程'));
  const editor = slideEditor(page);
  await button('刷新').click();
  await open('议程.pptx');
  await editor.append(editor.element('议程'), '定稿');
  await editor.state.getByText('未保存').waitFor();
  await saveElsewhere('议程.pptx', deck('同事的议程'));
  await button('保存回云空间').click();
  const conflict = page.getByRole('dialog', { name: '云空间里的文件已被修改' });
  await conflict.waitFor();
  page.on('dialog', () => undefined);
  // The window is closed while the conflict is open, so the app has to ask about leaving on top of
  // an unanswered question.
  await page.evaluate('void zarn.window.close()');
  const question = page.getByRole('dialog', { name: '保存回云空间？' });
  await question.getByRole('button', { name: '保存回云空间' }).click();
  await conflict.getByRole('button', { name: '取消' }).click();
  // The user stays and the change is still missing in the cloud. Saving it again must bring up the
  // same conflict, not overwrite silently.
  await question.getByRole('button', { name: '取消' }).click();
  await button('保存回云空间').click();
  await conflict.getByRole('button', { name: '覆盖' }).click();
  await expect.poll(async () => partOf(await stored('议程.pptx'), 'slides/slide1.xml')).toContain('议程定稿');
});

test('changes of a file whose folder was deleted elsewhere are saved outside it', async () => {
  const folder = storedDrive().addFolder('客户');
  storedDrive().addFile('报价.pptx', deck('报价单'), folder.id);
  const editor = slideEditor(page);
  await button('刷新').click();
  await open('客户');
  await open('报价.pptx');
  await editor.element('报价单').waitFor();
  // Removes the folder while the editor still holds the file, so saving back has no place to go.
  storedDrive().remove(folder);
  // Finds the shape by the beginning of its text, so the second call adds to the result of the
  // first: 报价单九折八折.
  async function change(text: string): Promise<void> {
    await editor.append(editor.element('报价单'), text);
    await editor.state.getByText('未保存').waitFor();
    await button('保存回云空间').click();
  }
  await change('九折');
  await page.getByText('原来的文件夹已不存在').waitFor();
  // From now on it belongs to the file that was stored instead.
  await change('八折');
  await expect.poll(async () => partOf(await stored('报价.pptx'), 'slides/slide1.xml')).toContain('九折八折');
  // A second file would mean that the later save had again missed the one stored outside the
  // folder.
  expect(storedDrive().find('报价 (1).pptx')).toBeUndefined();
});

test('who leaves the page is told that a file is saved outside its folder', async () => {
  const folder = storedDrive().addFolder('合同');
  storedDrive().addFile('条款.pptx', deck('条款'), folder.id);
  const editor = slideEditor(page);
  await button('刷新').click();
  await open('合同');
  await open('条款.pptx');
  await editor.append(editor.element('条款'), '一');
  await editor.state.getByText('未保存').waitFor();
  storedDrive().remove(folder);
  await page.getByRole('button', { name: '新建任务' }).click();
  await answer('保存回云空间');
  await page.getByTestId('home-page').waitFor();
  // The editor is gone by now, so the message on the home page is what tells the user where the
  // file went.
  await page.getByText('「条款.pptx」存到了「全部文件」').waitFor();
});

test('the user hears once where their version is of a file that somebody has deleted in the cloud', async () => {
  storedDrive().addFile('简报.pptx', deck('简报'));
  const editor = slideEditor(page);
  await button('刷新').click();
  await open('简报.pptx');
  await editor.append(editor.element('简报'), '定稿');
  await editor.save();
  await page.getByText('云空间里还没有').waitFor();
  await button('新建任务').click();
  await page.getByRole('dialog', { name: '保存回云空间？' }).getByRole('button', { name: '稍后再说' }).click();
  await page.getByTestId('home-page').waitFor();
  // The cloud has lost the file while the change exists only on this computer.
  storedDrive().remove(storedDrive().find('简报.pptx')!);
  await openMyFiles();
  const notice = page.getByTestId('toast').filter({ hasText: '你的版本还在这台电脑上' });
  // As the user does who copies it.
  await notice.locator('span').click({ clickCount: 3, position: { x: 20, y: 50 } });
  const path = await page.evaluate(() => getSelection()?.toString().trim());
  expect(partOf(await readFile(path!), 'slides/slide1.xml')).toContain('简报定稿');
  await notice.getByRole('button', { name: '关闭提示' }).click();
  await openMyFiles();
  // Opening the page again must not bring the notice back.
  await notice.waitFor({ state: 'detached' });
});

test('a refresh also shows what was saved elsewhere in the file that is open', async () => {
  await open('说明.md');
  await page.getByRole('heading', { name: '使用说明' }).waitFor();
  await saveElsewhere('说明.md', '# 新的说明');
  await button('刷新').click();
  await page.getByRole('heading', { name: '新的说明' }).waitFor();
});

test('a web page runs in the in-app browser', async () => {
  await open('网页.html');
  const address = page.locator('[data-plugin="browser"]').getByRole('textbox').first();
  await expect.poll(() => address.inputValue(), { timeout: 30_000 }).toContain('#ran');
});

test('a document is edited and saved back once its editor is switched on', async () => {
  await button('设置').click();
  await button('工作区插件').click();
  await page.getByRole('switch', { name: '文档编辑器', checked: false }).click();
  // The switch takes effect with the next start of the app.
  await restartApp();
  await openMyFiles();
  await open('合同.docx');
  const line = wordPane(page).locator('.docx-paragraph-fragment').filter({ hasText: '第一条' }).last();
  const { x, y, height } = (await line.boundingBox())!;
  // A click near the left edge puts the cursor in the line, and End moves it behind the last
  // character, so OK follows 第一条.
  await page.mouse.click(x + 6, y + height / 2);
  await page.keyboard.press('End');
  await page.keyboard.type('OK');
  await line.getByText('OK').waitFor();
  await button('保存回云空间').click();
  await page.getByTestId('transfer-card').getByText('已成功上传').waitFor();
  expect(textOf(await stored('合同.docx'))).toContain('第一条OK');
}, 180_000);
