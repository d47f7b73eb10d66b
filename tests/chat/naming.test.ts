/*
 * Checks the titles and the polished drafts that auxiliary model requests produce. The tests build
 * on each other in one window: the first creates and titles a task, the second renames it, and the
 * third writes its draft there and finds the task by its new name. They steer the model through
 * the shared control object, whose settings stay in force from one test to the next.
 */
import { expect, test } from 'vitest';
import { control, page, setUpJourney } from '../support/journey.ts';
import { ask, headline, startTask } from '../support/person.ts';

setUpJourney();

const taskRow = (name: string) => page.getByRole('link', { name, exact: true });
const button = (name: string) => page.getByRole('button', { name, exact: true });
const composer = () => page.getByTestId('composer-input');
const callsOf = (kind: string) => control.auxRequests.filter((request) => request.kind === kind);

test('a task is titled after its first turn, and only then', async () => {
  control.autoTitles = true;
  // Longer than the task's first title, which is cut.
  await startTask(page, `季度总结应该怎么写呢${'，要有数据也要有结论'.repeat(5)}`);
  await taskRow('关于季度总结应该怎么写呢').waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await ask(page, '再写得短一些');
  await page.getByTestId('chat-headline').filter({ hasText: '已完成' }).nth(1).waitFor();
  // Counted only after the second turn has completed, when a second title request would have shown
  // up.
  expect(callsOf('title')).toHaveLength(1);
});

test('the rename dialog suggests titles, and says when it cannot', async () => {
  await taskRow('关于季度总结应该怎么写呢').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '重命名' }).click();
  await button('AI 生成任务名').click();
  await button('建议标题二').click();
  // Stays set after this test, and the next one relies on it for its first, failing attempt to
  // polish.
  control.auxStatus = 400;
  await button('换一批').click();
  await page.getByText('生成建议失败，可手动输入').waitFor();
  await button('保存').click();
  await taskRow('建议标题二').waitFor();
});

test('a draft is polished and restored, and kept when polishing fails or is overtaken by typing', async () => {
  await composer().click();
  await page.keyboard.insertText('写个周报');
  await button('润色').click();
  await page.getByText('润色失败，请稍后重试').waitFor();
  expect(await composer().textContent()).toBe('写个周报');

  control.auxStatus = undefined;
  await button('润色').click();
  await expect.poll(() => composer().textContent()).toBe('请帮我：写个周报');
  // Leaves the task and comes back, to show that the polishing can still be undone afterwards.
  await button('新建任务').click();
  await taskRow('建议标题二').click();
  await button('撤销润色').click();
  await expect.poll(() => composer().textContent()).toBe('写个周报');

  // Long enough for the typing below to happen while the request is still pending.
  control.auxDelayMs = 5000;
  await button('润色').click();
  await button('取消润色').waitFor();
  await composer().press('End');
  await page.keyboard.insertText('吧');
  // The button has its first name again once the request is given up, so the text read next is
  // final.
  await button('润色').waitFor();
  expect(await composer().textContent()).toBe('写个周报吧');
});
