/*
 * Works through 我的文件 as a user does: folders, search, uploads by drag and drop, downloads,
 * previews, copies, deletions and files added to tasks. Tests prepare faults and speed on
 * `control.drive`, act on the page, and compare the stored files (`cloudText`) and local copies
 * (`downloads`) with what the page reports. The drive is filled once in `prepare` and shared, so a
 * test finds what earlier ones left, and notices that stay open have to be closed.
 */
import { randomBytes } from 'node:crypto';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { DATA_DIR_NAME } from '#core/base';
import { audit } from '../support/audit.ts';
import { button, chooseForRow, openMyFiles, saveElsewhere, shown, storedDrive } from '../support/drive.ts';
import { computer, control, fakeProgram, page, setUpJourney } from '../support/journey.ts';

const pathOf = (name: string) => join(computer.dir, name);
/**
 * Reads the content that the drive has stored, not what the page shows. A path that doesn't exist
 * throws.
 */
const cloudText = (path: string) => readFile(storedDrive().contentFile(storedDrive().find(path)!.id), 'utf8');
/**
 * Several cards can carry the same text, and Playwright refuses to act on more than one match.
 */
const card = (text: string | RegExp) => page.getByTestId('transfer-card').filter({ hasText: text }).first();

setUpJourney({
  async prepare() {
    await fakeProgram('xdg-open');
    const drive = storedDrive();
    drive.addFile('报告.txt', '甲方版本', drive.addFolder("甲's").id);
    drive.addFile('报告.txt', '乙方版本', drive.addFolder('乙').id);
    // Both names are harmful as local paths: `..` leads out of the folder, and `nul` is a device
    // on Windows.
    drive.addFile('nul.txt', '设备名', drive.addFolder('..').id);
    drive.addFile('模板.txt', '空白');
    // Each line has 11 bytes, so a file has 4.4 million. At the 50,000 bytes per second set in
    // some tests it takes about 88 seconds, which leaves time to cancel.
    for (const name of ['季度汇总.csv', '长篇.csv']) drive.addFile(name, '华东,120\n'.repeat(400_000));
    for (const name of ['纪要.md', '旧稿.txt']) drive.addFile(name, `${name}的内容`);
  },
});

// A test may end with a slow drive, so the speed is reset here. The row of 纪要.md, which no test
// deletes, shows that the top folder has been listed.
beforeEach(async () => {
  control.drive.bytesPerSecond = undefined;
  await openMyFiles();
  await button('纪要.md').waitFor();
});

/**
 * Writes the files below `computer.dir` and drops them on the page with DevTools events, which
 * carry paths on disk as a drag from the desktop does. Without `dropped`, the written files
 * themselves are dropped; naming a folder there drops the folder as a whole.
 */
async function drop(files: Record<string, string | Buffer>, ...dropped: string[]): Promise<void> {
  for (const [name, content] of Object.entries(files)) {
    await mkdir(dirname(pathOf(name)), { recursive: true });
    await writeFile(pathOf(name), content);
  }
  const devTools = await page.context().newCDPSession(page);
  const data = {
    items: [],
    files: (dropped.length > 0 ? dropped : Object.keys(files)).map(pathOf),
    dragOperationsMask: 1,
  };
  const { x, y } = (await page.getByTestId('files-page').boundingBox())!;
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devTools.send('Input.dispatchDragEvent', { type, x: x + 200, y: y + 300, data });
}

/**
 * Maps the name of each local copy to its full path. The name is what follows `/downloads/`,
 * without `cloud-drive/`: a file at `downloads/cloud-drive/纪要.md` gets the key `纪要.md`.
 * Backslashes are replaced first, so the keys are the same on Windows.
 */
async function downloads(): Promise<Record<string, string>> {
  const entries = await readdir(join(computer.dataDir, DATA_DIR_NAME, 'users'), {
    recursive: true,
    withFileTypes: true,
  });
  const files = entries.filter(
    (entry) => entry.isFile() && entry.parentPath.includes('cloud-drive') && entry.parentPath.includes('downloads'),
  );
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  return Object.fromEntries(
    paths.map((path) => [path.replaceAll('\\', '/').split('/downloads/')[1]!.replace('cloud-drive/', ''), path]),
  );
}

test('folders are made, browsed and searched, also with a quote in the name', async () => {
  await audit('my files');
  await button('新建文件夹').click();
  await page.getByRole('textbox', { name: '文件夹名' }).fill("甲's");
  await audit('new folder');
  await button('创建').click();
  // `prepare` has made this folder. The dialog stays open after the refusal, so the next name goes
  // into the same field.
  await shown("已存在同名文件夹「甲's」");
  await page.getByRole('textbox', { name: '文件夹名' }).fill('合同');
  await page.keyboard.press('Enter');
  await button('合同').waitFor();
  await page.getByRole('searchbox', { name: '搜索文件' }).fill("'s");
  // Once this row has gone, the filter is at work, and the click below hits a search result.
  await button('合同').waitFor({ state: 'detached' });
  await button("甲's").click();
  await button('报告.txt').waitFor();
  await button('全部文件').click();
  await button('合同').waitFor();
  // Opened before the search has begun.
  await page.getByRole('searchbox', { name: '搜索文件' }).fill('乙');
  await button('乙').click();
  await button('报告.txt').waitFor();
  // Opening a folder has to clear the search, or the old words would filter the new folder too.
  expect(await page.getByRole('searchbox', { name: '搜索文件' }).inputValue()).toBe('');
  await button('全部文件').click();
  await page.getByRole('searchbox', { name: '搜索文件' }).fill('报告');
  await shown('只查找了当前文件夹，不包括子文件夹');
});

test('dropped files and folders are uploaded, through a cut connection', async () => {
  // Requests take these faults from the front, one each.
  control.drive.nextRangeFaults = ['cut', 'lost-reply'];
  // Covers a subfolder, an empty file and a hidden file. Only 纪要.md exists in the cloud already,
  // so the question is about that one.
  await drop({ '资料/a.txt': 'A', '资料/内层/空.txt': '', '资料/.env': '密钥', '纪要.md': '新的' }, '资料', '纪要.md');
  await page.getByRole('dialog', { name: '云空间里已有同名文件' }).getByRole('button', { name: '另存为' }).click();
  await card('另存为「纪要 (1).md」').waitFor();
  await shown('已跳过 1 个以「.」开头的隐藏文件或文件夹');
  // One for the file, and one for all folders.
  expect(await page.getByTestId('transfer-card').count()).toBeLessThan(3);
  const names = storedDrive()
    .children(storedDrive().find('资料')!.id)
    .map(({ fileName }) => fileName);
  expect([names, await cloudText('资料/内层/空.txt')]).toEqual([['a.txt', '内层'], '']);
  expect([await cloudText('资料/a.txt'), await cloudText('纪要 (1).md')]).toEqual(['A', '新的']);
});

test('a folder that is dropped again replaces its files in the cloud, after one question for all of them', async () => {
  await drop({ '销售/汇总.csv': '100', '销售/明细/一月.csv': '1', '销售/明细/二月.csv': '2' }, '销售');
  // The second drop must find the files of the first in the cloud, or there would be nothing to
  // ask about.
  await expect.poll(() => storedDrive().find('销售/明细/二月.csv')).toBeDefined();
  // Two files exist already and 三月.csv is new: 汇总.csv goes from 100 to 250, 二月.csv from 2 to 3,
  // and 三月.csv is added with 4.
  await drop({ '销售/汇总.csv': '250', '销售/明细/二月.csv': '3', '销售/三月.csv': '4' }, '销售');
  const question = page.getByRole('dialog', { name: '云空间里已有同名文件' });
  await audit('files that the cloud already has');
  await question.getByRole('button', { name: '覆盖' }).click();
  await shown('已合并到云空间里的同名文件夹「销售」');
  const paths = ['销售/汇总.csv', '销售/明细/二月.csv', '销售/三月.csv'];
  expect(await Promise.all(paths.map(cloudText))).toEqual(['250', '3', '4']);
  const names = storedDrive().children(storedDrive().find('销售')!.id);
  expect(names.map(({ fileName }) => fileName).toSorted()).toEqual(['三月.csv', '明细', '汇总.csv']);

  await drop({ '模板.txt': '改过的', '新增.txt': '新' });
  // Cancelling the question gives up the whole drop, including 新增.txt, which has no namesake.
  await question.getByRole('button', { name: '取消' }).click();
  await card('文件已取消上传').waitFor();
  expect([await cloudText('模板.txt'), storedDrive().find('新增.txt')]).toEqual(['空白', undefined]);
});

test('the files of a dropped folder that fail are reported once for all subfolders', async () => {
  // `undefined` lets a request pass. 丁.txt goes through, and one file in each subfolder fails.
  control.drive.nextRangeFaults = [undefined, 500, 500];
  await drop({ '方案/丁.txt': '丁', '方案/甲/甲.txt': '甲', '方案/乙/乙.txt': '乙' }, '方案');
  // The order of the two subfolders is left open, but both names must be in a single notice.
  await page.getByText(/^部分文件上传失败，请重试\s*「[甲乙].txt」「[甲乙].txt」$/).waitFor();
  expect(await cloudText('方案/丁.txt')).toBe('丁');
  await button('关闭提示').click();
  await button('关闭提示').waitFor({ state: 'detached' });
});

test('a folder that is too large to list is refused', async () => {
  await drop(Object.fromEntries(Array.from({ length: 5001 }, (_, number) => [`太多/${number}`, ''])), '太多');
  await shown('文件夹「太多」上传失败');
  expect(storedDrive().find('太多')).toBeUndefined();
  // It would stay, and cover a row that is clicked later.
  await button('关闭提示').click();
});

test('an upload shows its progress and speed, warns before a sign-out, and leaves nothing when cancelled', async () => {
  // 60 million bytes at 2 million per second take 30 seconds, enough for the audit and the attempt
  // to sign out.
  control.drive.bytesPerSecond = 2_000_000;
  await drop({ '大.bin': randomBytes(60_000_000) });
  await card(/正在上传大.bin 到云空间.*%）.*\/s/).waitFor();
  await audit('transfer card');
  await page.getByRole('button', { name: /^账号：/ }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.getByRole('dialog').getByText('还有文件正在上传或下载').waitFor();
  await button('取消').click();
  await button('取消上传').click();
  await card('文件已取消上传').waitFor();
  // The card can say that the upload is cancelled before the transfer has stopped, so the log is
  // awaited before the drive is checked.
  await expect.poll(() => computer.log()).toContain('已按用户请求中断上传');
  expect(storedDrive().find('大.bin')).toBeUndefined();
});

test('a full drive offers more space, and names the files that have no place', async () => {
  // The first photo is stored and the second finds the drive full, so the notice counts 1 of 3 and
  // names the other two.
  control.drive.nextRangeFaults = [undefined, 'full'];
  await drop({ '照片1.jpg': 'x', '照片2.jpg': 'x', '照片3.jpg': 'x' });
  await page.getByRole('img', { name: '云空间已满二维码' }).waitFor();
  const notice = page.getByTestId('toast').filter({ hasText: /（已上传 1\/3）.*「照片2.jpg」「照片3.jpg」$/s });
  await notice.waitFor();
  await audit('space offer');
  // Escape closes the offer with the code. The notice stays and has to be closed by itself.
  await page.keyboard.press('Escape');
  await notice.getByRole('button', { name: '关闭提示' }).click();
});

test('a cut download leaves no file, and unsafe names stay inside the download folder', async () => {
  // A cut followed by two errors ends the download. Three cuts in a row, as further down, do not.
  control.drive.nextContentFaults = ['cut', 500, 500];
  await chooseForRow('..', '下载');
  const notice = page.getByTestId('toast').filter({ hasText: /^下载失败：.*「nul.txt」$/s });
  await notice.waitFor();
  expect(await downloads()).toEqual({});
  await audit('failed transfer');
  await notice.getByRole('button', { name: '关闭提示' }).click();
  await notice.waitFor({ state: 'detached' });
  control.drive.nextContentFaults = ['cut', 'cut', 'cut'];
  await chooseForRow('..', '下载');
  await card('已下载完成').waitFor();
  // The folder `..` has become `file`, and the device name has got an underscore in front.
  expect(Object.keys(await downloads())).toEqual(['file/_nul.txt']);
  expect(control.drive.leakedCredentials).toEqual([]);
});

test('a second download leaves the first one to the user who has changed it, and says so', async () => {
  // The card of the test before has the same text and would satisfy the next wait too early.
  await card('已下载完成').waitFor({ state: 'detached' });
  await chooseForRow('纪要.md', '下载');
  await card('已下载完成').waitFor();
  // From here on the local copy differs from the cloud, so the second download must take another
  // name instead of replacing it.
  await writeFile((await downloads())['纪要.md']!, '我的批注');
  await chooseForRow('纪要.md', '下载');
  await card('已存在同名文件，「纪要.md」另存为「纪要 (1).md」').waitFor();
  expect(await readFile((await downloads())['纪要.md']!, 'utf8')).toBe('我的批注');
});

test('a folder in one that somebody has deleted cannot be made, and the user hears why', async () => {
  const folder = storedDrive().addFolder('已撤项目');
  await button('刷新').click();
  await button('已撤项目').click();
  await shown('这个文件夹是空的');
  // Deleted behind the page's back: the page still shows the folder, and the drive refuses only
  // when something is made in it.
  storedDrive().remove(folder);
  await button('新建文件夹').click();
  await page.getByRole('textbox', { name: '文件夹名' }).fill('合同');
  await button('创建').click();
  await shown('新建文件夹失败，请重试');
  await page.getByTitle('这个文件夹已不存在').waitFor();
  await page.keyboard.press('Escape');
});

test('files of equal name and size keep their own previews, and an edit is saved back', async () => {
  // Both texts have 12 bytes, so name and size can't tell the files apart. A local copy looked up
  // by these two would show the wrong text.
  for (const [folder, text] of [
    ["甲's", '甲方版本'],
    ['乙', '乙方版本'],
  ] as const) {
    await button('全部文件').click();
    await button(folder).click();
    await page.getByRole('table').getByRole('button', { name: '报告.txt', exact: true }).click();
    await page.getByTestId('file-preview').getByText(text).waitFor();
  }
  await audit('preview dock');
  const copies = Object.entries(await downloads()).filter(([name]) => name.endsWith('报告.txt'));
  // The names of the copies don't tell which folder they came from, so the content decides.
  // Writing to the copy on disk acts like a change made in another program.
  for (const [, path] of copies) if ((await readFile(path, 'utf8')) === '乙方版本') await writeFile(path, '改过了');
  // The file from 乙 was opened last, so its tab is in front and the button belongs to it.
  await button('保存回云空间').click();
  await expect.poll(() => cloudText('乙/报告.txt')).toBe('改过了');
  expect(await cloudText("甲's/报告.txt")).toBe('甲方版本');

  // A question about one of them shows which.
  for (const [, path] of copies) await writeFile(path, `${await readFile(path, 'utf8')}，再改`);
  await saveElsewhere("甲's/报告.txt", '同事版本');
  // Closing asks only about the changes that the window has noticed.
  const dock = page.getByLabel('文件预览');
  // Tabs stand in the order of opening, so index 0 is the file from 甲's. Each tab is shown until
  // its change has been noticed.
  for (const [index, text] of ['甲方版本，再改', '改过了，再改'].entries()) {
    await dock.getByRole('button', { name: '报告.txt', exact: true }).nth(index).click();
    await dock.getByText(text).waitFor();
    await dock.getByText('云空间里还没有').waitFor();
  }
  await button('关闭预览').click();
  // The download for the comparison is refused. The question then has to say why, and still offer
  // to overwrite.
  control.drive.nextContentFaults = [403];
  await page.getByRole('dialog', { name: '保存回云空间？' }).getByRole('button', { name: '保存回云空间' }).click();
  const conflict = page.getByRole('dialog', { name: '云空间里的文件已被修改' });
  await conflict.getByText('无法下载来比较：没有权限').waitFor();
  // Both files are called 报告.txt, so the preview behind the question has to show the one that it
  // is about.
  await page.getByTestId('file-preview').getByText('甲方版本，再改').waitFor();
  await conflict.getByRole('button', { name: '覆盖' }).click();
  await expect.poll(() => cloudText("甲's/报告.txt")).toBe('甲方版本，再改');
});

test('a file is copied through a temporary copy, and deleted', async () => {
  await chooseForRow('旧稿.txt', '复制到');
  await page.getByRole('dialog').getByRole('button', { name: '乙' }).waitFor();
  // Set only after the dialog has listed the top folder, so that the error hits the listing of 乙.
  control.drive.nextStatuses = [500];
  await page.getByRole('dialog').getByRole('button', { name: '乙' }).click();
  await button('重试').click();
  await shown('没有子文件夹');
  await audit('copy dialog');
  await button('复制到这里').click();
  await card('已复制「旧稿.txt」到「全部文件 / 乙」').waitFor();
  expect(await cloudText('乙/旧稿.txt')).toBe('旧稿.txt的内容');
  // The key is given as an array because a plain string would be split at the dot.
  await expect.poll(downloads).not.toHaveProperty(['copy-tmp/旧稿.txt']);
  await chooseForRow('旧稿.txt', '删除');
  await page.getByRole('dialog').locator(':focus').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await button('旧稿.txt').waitFor({ state: 'detached' });
  // The focused row is gone after the deletion. Focus must move to another row, or keyboard users
  // would lose their place.
  await page.getByRole('row').locator(':focus').waitFor();
});

test('a file is added to a draft and sent once its local copy is there; a folder is refused', async () => {
  await page.getByRole('button', { name: '新建任务' }).click();
  const input = page.getByRole('textbox', { name: '任务描述' });
  await input.pressSequentially('比较两季');
  await openMyFiles();
  await chooseForRow('纪要.md', '添加到任务');
  await input.getByText('纪要.md').waitFor();
  await openMyFiles();
  await chooseForRow('乙', '添加到任务');
  await shown('无法将文件夹「乙」添加到任务中');
  await button('知道了').click();
  // The size is overwritten after an empty file was added, which puts it 1 MB over the limit
  // without storing that much.
  Object.assign(storedDrive().addFile('影片.mp4', ''), { size: 501 * 1024 * 1024 });
  await button('刷新').click();
  await chooseForRow('影片.mp4', '添加到任务');
  await shown('「影片.mp4」超过 500MB 上限，无法添加到任务');
  control.drive.bytesPerSecond = 50_000;
  await chooseForRow('季度汇总.csv', '添加到任务');
  await input.getByLabel(/正在下载 [1-9]\d*%/).waitFor();
  // An Enter right after the click in 我的文件 would send nothing.
  await input.press('End');
  await input.press('Enter');
  // Enter came before the download had ended, so the message waits. Lifting the speed limit below
  // lets the file arrive, and the question is then sent by itself.
  await shown(/云空间文件正在下载中：.*「季度汇总.csv」/);
  control.drive.bytesPerSecond = undefined;
  const question = page.getByTestId('chat-user').filter({ hasText: '季度汇总.csv' });
  await question.filter({ hasText: '比较两季' }).filter({ hasText: '纪要.md' }).waitFor();
  expect(Object.keys(await downloads()).filter((name) => name.endsWith('季度汇总.csv'))).toHaveLength(2);
});

test('a template that was filled in for one task is blank again for the next', async () => {
  // Sends the template in a message and returns the paths of the attached copies so far: one after
  // the first call, two after the second.
  async function sendTemplate(): Promise<string[]> {
    await openMyFiles();
    await chooseForRow('模板.txt', '添加到任务');
    const input = page.getByRole('textbox', { name: '任务描述' });
    await input.getByText('模板.txt').waitFor();
    await input.click();
    await page.keyboard.press('Enter');
    // The question appears once the file is uploaded, so it may be changed then.
    await page.getByTestId('chat-user').getByText('模板.txt').waitFor();
    const files = Object.entries(await downloads()).filter(([name]) => /attached.*模板/.test(name));
    return files.map(([, path]) => path);
  }
  const [first] = await sendTemplate();
  await writeFile(first!, '上周的内容');
  const copies = await sendTemplate();
  // Sorted because the order of the listing isn't fixed. The change made for the first task stays
  // in its own copy.
  expect((await Promise.all(copies.map((path) => readFile(path, 'utf8')))).toSorted()).toEqual(['上周的内容', '空白']);
});

test('a preview that takes long can be cancelled', async () => {
  control.drive.bytesPerSecond = 50_000;
  await button('长篇.csv').click();
  await button('取消预览').click();
  await button('取消预览').waitFor({ state: 'detached' });
  await expect.poll(() => computer.log()).toContain('已按用户请求中断下载');
  // The partial file may be removed a little after the log entry, hence the poll.
  await expect.poll(async () => Object.keys(await downloads()).filter((name) => name.includes('长篇'))).toEqual([]);
});

test('the question before a deletion says that files are still being downloaded', async () => {
  control.drive.bytesPerSecond = 50_000;
  await chooseForRow('长篇.csv', '下载');
  await card(/正在下载/).waitFor();
  await chooseForRow('长篇.csv', '删除');
  await page.getByRole('dialog').getByText('没有下载完的文件删除后会丢失').waitFor();
  // This closes the question and leaves the download running, which is why it can still be
  // cancelled by its own button.
  await button('取消').click();
  await button('取消下载').click();
  await card('已取消下载').waitFor();
});
