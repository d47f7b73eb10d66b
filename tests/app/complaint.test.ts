/*
 * Drives the complaint dialog, whose form sits in a canvas, so its fields are reached by a click
 * at a point and then by keyboard, clipboard and IME. The tests open the dialog for the answer
 * that `beforeAll` has asked for and write into it. Then they submit and read the newest entry of
 * `control.complaints`, or discard the text, or leave the dialog. They share one app, and the last
 * test kills it, so a test added after that one would find no app.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { computer, control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { signIn, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

setUpJourney();
beforeAll(async () => {
  await startTask(page, '你好');
});

const dialog = () => page.getByRole('dialog', { name: '举报' });

/** Opens the complaint dialog for the visible answer and focuses the description field. */
async function complain(): Promise<void> {
  await page.getByRole('button', { name: '举报' }).click();
  // The click below hits a bare point and can't wait for the field, so the status has to be gone
  // first.
  await dialog().getByRole('status').waitFor({ state: 'detached' });
  await dialog()
    .locator('canvas')
    .click({ position: { x: 200, y: 500 } });
}

/**
 * Needs the focus in the description field: one Tab leads from there to the button that Enter
 * presses. The complaint is read after the dialog has gone, so that it is the one just sent.
 */
async function submit(): Promise<Record<string, unknown>> {
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await dialog().waitFor({ state: 'detached' });
  return control.complaints.at(-1)!;
}

/** Resolves once the page has the text, which can then be copied. */
async function write(text: string): Promise<void> {
  await page.keyboard.insertText(text);
  // Select all and copy reads back what the canvas holds. The clipboard equals `text` only if the
  // field was empty before.
  await page.keyboard.press('Control+A');
  await page.keyboard.press('Control+C');
  await page.context().grantPermissions(['clipboard-read']);
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(text);
}

/** What has been written is discarded only after a question. */
async function discard(): Promise<void> {
  await dialog().getByRole('button', { name: '关闭' }).click();
  await page.getByRole('button', { name: '放弃' }).click();
  await dialog().waitFor({ state: 'detached' });
}

/** Simulates IME composition through `words` and commits the last one. */
async function compose(...words: string[]): Promise<void> {
  const window = await page.context().newCDPSession(page);
  for (const text of words) {
    // Equal start and end put the caret behind the composed text, which replaces the composition
    // before it.
    await window.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  }
  await window.send('Input.insertText', { text: words.at(-1)! });
  await window.detach();
}

test('an answer can be reported on the embedded complaint page', async () => {
  await complain();
  await compose('z', 'zhe', '这段回答');
  await page.keyboard.type(' wrongg');
  await page.keyboard.press('Backspace');
  await page.keyboard.insertText('，请核实');
  // Escape must neither close the dialog nor drop the text, as both are needed by the submit that
  // follows.
  await page.keyboard.press('Escape');
  expect(await submit()).toMatchObject({
    reasonType: '1',
    content: expect.stringContaining('关于「你好」'),
    complainDesc: expect.stringMatching(/^【PelvoDevu】\(UID: \d+\)这段回答 wrong，请核实$/),
  });
  await page.getByText('举报已提交（举报类型 1）').waitFor();
  expect(await computer.log()).not.toContain('请核实');
});

test('the keyboard leaves the embedded page with F6', async () => {
  await complain();
  await page.keyboard.press('Tab');
  // After Tab alone, Enter would submit, as in `submit`. F6 moves the focus out first, so Enter
  // closes the dialog.
  await page.keyboard.press('F6');
  await page.keyboard.press('Enter');
  await dialog().waitFor({ state: 'detached' });
});

test('storage of the embedded page survives a restart and is cleared on sign-out', async () => {
  const sites = join(computer.dataDir, 'pelvoDevuDebug/embedded-sites');
  await complain();
  await write('草稿');
  await discard();
  await restartApp();
  await page.getByText('你好').first().click();
  await complain();
  // The restored draft is still in the field, so the caret goes behind it: 草稿 and 写完了 give 草稿写完了.
  await page.keyboard.press('End');
  await page.keyboard.insertText('写完了');
  expect((await submit()).complainDesc).toMatch(/\)草稿写完了$/);

  await complain();
  await write('不该留下');
  await discard();
  // Checked before the sign-out, since a folder that had not existed would make its later absence
  // meaningless.
  await expect.poll(() => existsSync(sites)).toBe(true);
  await page.getByRole('button', { name: '账号：林晓' }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.getByRole('button', { name: '确认退出' }).click();
  await page.getByRole('button', { name: '登录 Quendra 账号' }).waitFor();
  await expect.poll(() => existsSync(sites)).toBe(false);

  await signIn(page);
  await page.getByText('你好').first().click();
  await complain();
  await page.keyboard.insertText('新的');
  // The bracket that closes the UID comes directly before 新的, so neither draft has come back.
  expect((await submit()).complainDesc).toMatch(/\)新的$/);
});

test.runIf(process.platform === 'linux')('the embedded browser exits when the app is killed', async () => {
  await complain();
  const isRunning = () => processesOf(join(computer.dataDir, 'pelvoDevuDebug/embedded-browser')).length > 0;
  expect(isRunning()).toBe(true);
  // SIGKILL can't be caught, so the app gets no chance to end the browser itself.
  process.kill(computer.pid, 'SIGKILL');
  await expect.poll(isRunning).toBe(false);
});
