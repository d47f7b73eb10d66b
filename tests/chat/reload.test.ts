/*
 * Reloads the page at awkward moments and checks that nothing is lost or doubled: in the middle of
 * a streamed answer, before any output with messages queued, and with a draft that the disk
 * refuses. The long answer has numbered headings, which turn gaps and repeats into a simple
 * comparison of numbers. The last test replaces the drafts file with a folder to make saving fail,
 * and removes it again to let saving succeed.
 */
import { mkdir, readFile, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { ask, headline, startTask } from '../support/person.ts';

setUpJourney();

test.each([
  ['local', startTask],
  ['cloud', startCloudTask],
])('a reload during streaming shows a %s answer without gaps or duplicates', async (_name, start) => {
  // Even on a busy machine, the slow form is still running when the page has reloaded.
  await start(page, '长答案 慢');
  // Reads the number at the start of each heading: "12. " followed by a title gives 12.
  const sections = async () => {
    const titles = await page.getByTestId('chat-answer').locator('h3').allTextContents();
    return titles.map((title) => Number.parseInt(title, 10));
  };
  await expect.poll(async () => (await sections()).length).toBeGreaterThan(10);
  await page.reload();
  // The list is empty right after the reload, and its first entry is then undefined. Waiting for 1
  // means that the start of the answer is back.
  await expect.poll(async () => (await sections())[0]).toBe(1);
  // The last heading may be incomplete.
  const shown = (await sections()).slice(0, -1);
  // The values must be 1, 2, 3 and so on. After a gap such as 1, 2, 4, or a repeat such as 1, 2,
  // 2, the third no longer equals its index plus one.
  expect(shown).toEqual(shown.map((_, index) => index + 1));
  await page.getByTestId('composer-stop').click();
  await headline(page).filter({ hasText: '已停止' }).waitFor();
  const stopped = (await sections()).slice(0, -1);
  await ask(page, '你好');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // Checks that the stopped answer's sections are all still there after another turn. Further
  // headings are allowed.
  await expect.poll(sections).toEqual(expect.arrayContaining(stopped));
});

test('a reload restores a turn with no output yet, the queued messages and the draft', async () => {
  // Holds the model back until the returned function is called, so the first turn has no output
  // when the page reloads.
  const answer = holdModel();
  await startTask(page, '好好想想');
  await page.getByTestId('composer-stop').waitFor();
  await ask(page, '第二件');
  await ask(page, '第三件');
  const input = page.getByRole('textbox', { name: '任务描述' });
  await input.pressSequentially('还没写完');
  await page.reload();

  await headline(page).filter({ hasText: '正在思考' }).waitFor();
  expect(await page.getByTestId('composer-queued').count()).toBe(2);
  expect(await input.innerText()).toBe('还没写完');
  answer();
  const questions = page.getByTestId('chat-user');
  await questions.filter({ hasText: '第三件' }).waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // Only the first line of each message is the question itself. The order shows that the queue was
  // sent as it was written.
  expect((await questions.allInnerTexts()).map((text) => text.split('\n')[0])).toEqual([
    '好好想想',
    '第二件',
    '第三件',
  ]);
});

test('a draft that cannot be stored is only left behind if the user says so', async () => {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const kept = join(users, (await readdir(users))[0]!, 'unsent-texts.json');
  const input = page.getByRole('textbox', { name: '任务描述' });
  const write = async (text: string) => {
    await input.click();
    await page.keyboard.insertText(text);
  };
  await page.getByRole('button', { name: '新建任务' }).click();
  await write('写了一半');
  // The first half must be on disk before the file is removed, or a late save could bring it back.
  await expect.poll(() => readFile(kept, 'utf8')).toContain('写了一半');
  await rm(kept);
  // No file can replace a folder that isn't empty, as none can be written on a full disk.
  await mkdir(join(kept, 'full'), { recursive: true });
  await write('，还有一半');
  // dispatchEvent returns false when a listener has prevented the default, which only works with a
  // cancelable event. False therefore means that the app objects to closing.
  const mayClose = () => page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })));
  await expect.poll(mayClose).toBe(false);

  // Playwright dismisses dialogs by itself unless someone listens, so this empty listener is
  // needed.
  page.on('dialog', () => undefined); // Left to the app.
  await page.close({ runBeforeUnload: true });
  const question = page.getByRole('dialog', { name: '关闭窗口？' }).filter({ hasText: '无法保存到磁盘' });
  await question.getByRole('button', { name: '取消' }).click();
  await rm(kept, { recursive: true });
  // Nothing more is typed, so the app has to try again by itself. Until the file exists, the read
  // counts as empty.
  await expect.poll(() => readFile(kept, 'utf8').catch(() => '')).toContain('还有一半');
});
