/*
 * Takes the application through conversations with the cloud agent and through the scheduled tasks
 * of the cloud computer. Words in the questions choose how the agent peer replies, and the phone
 * peer changes the same topics from outside. Besides the page, the tests check what the peers
 * recorded, such as cancelled turns, jobs and runs. Counts include the effects of earlier steps,
 * so a new question changes the later numbers.
 */
import { expect, test } from 'vitest';
import { delay } from '#shared/lib/async';
import { card, chooseFromCard, editor, history, openTasksPage, save, startNewTask } from '../cron/tasks-page.ts';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { computer, page, startApp } from '../support/journey.ts';
import { ask, headline } from '../support/person.ts';
import { peers, setUpCloudPeers } from './cloud-journey.ts';
import { ECHO_MS } from './cloud/topics.ts';

setUpCloudPeers();

const button = (name: string) => page.getByRole('button', { name, exact: true });
const ended = (how = '已完成') => headline(page).filter({ hasText: how }).waitFor();
const row = (id: string) => page.getByTestId(`task-${id}`);
const answers = () => page.getByTestId('chat-answer').allTextContents();

test('a cloud task is asked, stopped and renamed, and goes on while the computer is off', async () => {
  const id = await startCloudTask(page, '查资料，写成文件');
  await ended();
  await page.getByTestId('file-card').filter({ hasText: '结果.txt' }).filter({ hasText: '已下载' }).waitFor();
  await page.getByTestId('chat-references').waitFor();
  expect(await answers()).toEqual([expect.stringContaining('第一句。第二句。')]);

  await ask(page, '慢慢讲');
  // The first answer has the same words, so the second match is the one that shows this turn has
  // begun to answer.
  await page.getByText('第一句。第二句。').nth(1).waitFor();
  // The peer sends no end for a question with `慢`, so the turn runs until it is stopped.
  await button('停止').click();
  await ended('已停止');
  expect(peers.agent.cancelled).toHaveLength(1);
  await ask(page, '这次失败');
  await page.getByText('云电脑没有空位').waitFor({ state: 'attached' });
  await ask(page, '再来');
  await ended();

  await row(id).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '重命名' }).click();
  await page.getByRole('textbox', { name: '任务名称' }).fill('新的名字');
  await page.keyboard.press('Enter');
  // The lookup by the new title fails until the renaming has reached the cloud. The four turns are
  // the file, the stopped, the failed and the repeated question; a failed or stopped turn must be
  // final too.
  await expect
    .poll(() => peers.phone.topic('新的名字')?.turns.map(({ isFinal }) => isFinal))
    .toEqual(Array(4).fill(true));
  // The cloud repeats the last turn with the old name, which only the running application knows as replaced.
  await delay(ECHO_MS);

  const before = await answers();
  await computer.closeWindow(page);
  peers.phone.askCloud('关机后问', peers.phone.topic('新的名字'));
  peers.phone.askCloud('关机后的新任务');
  await startApp();
  await page.getByRole('link', { name: '关机后的新任务' }).waitFor();
  await page.getByRole('link', { name: '新的名字' }).click();
  await expect.poll(answers).toEqual([...before, expect.stringContaining('云端先说一半，再说完')]);
  // Four questions from before the window was closed and one from the phone.
  expect(await page.getByTestId('chat-user').count()).toBe(5);
  // The peer answers a cancellation with this text, which must not show up in the stopped turn.
  expect(await page.getByText('这句话来迟了').count()).toBe(0);
});

test('the phone goes on with a cloud task, renames it and deletes it', async () => {
  const id = await startCloudTask(page, '电脑先问');
  await ended();
  const topic = peers.phone.topic('电脑先问')!;
  peers.phone.askCloud('手机接着问', topic);
  await page.getByText('云端先说一半，再说完').waitFor();
  // `askCloud` makes two updates and each is sent twice, so one question arrives in four frames
  // and must still count once.
  expect(await page.getByTestId('chat-user').count()).toBe(2);
  expect(await answers()).toHaveLength(2);
  peers.phone.rename(topic, '手机起的名字');
  await row(id).filter({ hasText: '手机起的名字' }).waitFor();
  peers.phone.delete(topic);
  await row(id).waitFor({ state: 'detached' });
});

test("the cloud computer's scheduled tasks are listed, changed, run and deleted", async () => {
  await openTasksPage('云电脑');
  for (const name of ['早报', '晚报']) {
    await startNewTask(name, '整理新闻');
    await save();
    await card(name).waitFor();
  }
  await chooseFromCard('早报', '编辑');
  await editor().getByLabel('任务名称').fill('晨报');
  await save();
  await card('晨报').getByRole('button', { name: '立即执行' }).click();
  await expect.poll(() => peers.agent.runs.length).toBe(1);
  await button('全部运行记录').click();
  // The run carries the name `晨报` because the job was renamed before it ran; the peer copies the
  // name at that moment.
  await history().getByRole('listitem').filter({ hasText: '成功' }).filter({ hasText: '晨报' }).waitFor();
  await history().getByRole('button', { name: '关闭' }).click();
  await openTasksPage('我的电脑');
  await openTasksPage('云电脑');
  // The peer lists one job a page, so `晚报`, added second, comes only with a second `list` request.
  await card('晚报').waitFor();
  await chooseFromCard('晨报', '删除');
  await button('确认删除').click();
  await card('晨报').waitFor({ state: 'detached' });
  // The card's disappearance alone doesn't show that the peer removed the job. Two were added, so
  // one is left.
  await expect.poll(() => peers.agent.jobs.length).toBe(1);
});
