/*
 * Sends feedback and votes to the test cloud and checks what arrives there, what the user is told,
 * and what the logs hold. `control` works both ways: `failNext` makes a request fail, and
 * `feedback` and `votes` keep what was received. The second test builds on the first, whose
 * feedback is number 0 and FB1, so its own is number 1 and FB2.
 */
import { readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { FEEDBACK_PATHS } from '../../dev/cloud/feedback.ts';
import { computer, control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { startTask } from '../support/person.ts';

setUpJourney();

const button = (name: string) => page.getByRole('button', { name, exact: true });
const dialog = () => page.getByRole('dialog', { name: '意见反馈' });
const arrived = (index: number) => Object.values(control.feedback[index]!.files).map((file) => file.arrived);

async function packedLogs(): Promise<string> {
  const folder = join(computer.dataDir, 'pelvoDevuDebug/feedback');
  // Takes the first entry of the folder, so it has to be called while the first feedback's pack is
  // the only one.
  const [name] = await readdir(folder);
  return Object.values(unzipSync(await readFile(join(folder, name!))))
    .map((bytes) => Buffer.from(bytes).toString())
    .join('\n');
}

test('feedback is uploaded with images and logs, and the logs contain no user input', async () => {
  await button('设置').click();
  await button('关于').click();
  await button('填写反馈').click();
  await button('闪退').click();
  await button('卡顿').click();
  await page.getByRole('textbox', { name: '反馈内容' }).fill('打开大表格时窗口会停住');
  await page.getByRole('textbox', { name: '联系方式' }).fill('lin.xiao@example.com');
  const picture = { mimeType: 'image/png', buffer: await page.screenshot() };
  // The PDF is refused and 表格.png is removed below, so one picture remains. With the logs that
  // makes the two files expected to arrive.
  await page.getByLabel('添加图片').setInputFiles([
    { name: '说明.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF') },
    { name: '窗口.png', ...picture },
    { name: '表格.png', ...picture },
  ]);
  await dialog().getByText('仅支持图片附件（png/jpg/gif/webp/bmp）').waitFor();
  await button('移除 表格.png').click();
  // A dialog that has just opened isn't closed by a click beside it.
  await expect.poll(() => page.mouse.click(5, 5).then(() => button('继续填写').isVisible())).toBe(true);
  await button('继续填写').click();
  // Fails one submit. The same form is then sent again without being filled in anew, so the
  // failure must not have cleared it.
  control.failNext[`${FEEDBACK_PATHS.base}/submit`] = 400;
  await button('提交').click();
  await dialog().getByText('反馈服务暂时无法处理请求（HTTP 400），请稍后重试').waitFor();
  await button('提交').click();
  await page.getByText('反馈编号 FB1').waitFor();
  await page.getByText('正在后台上传').waitFor();
  await button('完成').click();

  // 闪退 was chosen first, yet 卡顿 comes first in the text, so the order isn't that of the clicks.
  expect(control.feedback[0]!.feedback).toMatchObject({
    type: 'PROBLEM',
    content: '【卡顿】【闪退】打开大表格时窗口会停住\n（客户端版本：1.0.0）',
    contactInfo: 'lin.xiao@example.com',
  });
  await expect.poll(() => arrived(0)).toEqual([true, true]);
  const logs = (await packedLogs()) + (await computer.log());
  // Shows that the log was really read, without which the absence of the texts below would prove
  // nothing.
  expect(logs).toContain('[feedback] submit content');
  for (const text of ['打开大表格', 'lin.xiao', '260086000111', 'signature=']) expect(logs).not.toContain(text);
});

test('a vote persists, and a downvote opens the feedback form', async () => {
  await page.keyboard.press('Escape');
  await startTask(page, '季度总结怎么写');
  await button('有帮助').click();
  await expect.poll(() => control.votes).toMatchObject([{ likeOrDislike: 'LIKE', query: '季度总结怎么写' }]);
  // The downvote is refused, so the earlier 有帮助 has to remain the stored vote. The restart at the
  // end shows it still pressed.
  control.failNext[`${FEEDBACK_PATHS.base}/like`] = 400;
  await button('没有帮助').click();
  await page.getByText('反馈服务暂时无法处理请求（HTTP 400）').waitFor();
  await button('回答不准确').click();
  const written = page.getByRole('textbox', { name: '反馈内容' });
  await written.fill('缺少第三季度');
  // Without a listener, the test's own browser connection would answer the question whether to leave.
  page.on('dialog', () => undefined);
  // Going back and closing the window must both ask first and keep the text on 取消. `void` drops
  // the result of the call, so `evaluate` doesn't wait for a close that the question holds up.
  for (const leave of [() => page.goBack(), () => page.evaluate('void zarn.window.close()')]) {
    await leave();
    const question = page.getByRole('dialog', { name: '放弃修改？' });
    await question.getByText('「填写的内容」').waitFor();
    await question.getByRole('button', { name: '取消' }).click();
    expect(await written.inputValue()).toBe('缺少第三季度');
  }
  // Refuses just the log of the second feedback. The form itself goes through, and the user can
  // finish, while the failure is noted in the app's log.
  control.failNext[`${FEEDBACK_PATHS.files}FB2/log`] = 403;
  await button('提交').click();
  await button('完成').click();
  const { sessionId, interactionId } = control.votes[0]!;
  // Ties the feedback to the answer that was voted on, by the same two ids as in the vote.
  expect(control.feedback[1]!.feedback).toMatchObject({ sessionId, interactionId });
  await expect.poll(() => computer.log()).toContain('log upload failed: FeedbackHttpError');
  expect(arrived(1)).toEqual([false]);

  await restartApp();
  await page.getByText('季度总结怎么写').first().click();
  await page.getByRole('button', { name: '有帮助', exact: true, pressed: true }).waitFor();
  expect(await page.getByRole('button', { name: '没有帮助', pressed: true }).count()).toBe(0);
});
