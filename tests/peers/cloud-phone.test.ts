/*
 * Works on the same tasks from two ends, the simulated phone and the application's page, and
 * checks that each shows what the other did. The phone's `Turn` objects change as frames arrive
 * from the computer, so the tests poll their fields instead of reading them once. Steps within a
 * test build on each other, because they go on with the same topic.
 */
import { beforeAll, expect, test } from 'vitest';
import { waitForChannel } from '../phone/both-devices.ts';
import { page, restartApp } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { peers, setUpCloudPeers } from './cloud-journey.ts';

setUpCloudPeers();
beforeAll(() => waitForChannel());

const WAIT = { timeout: 30_000 };
const ended = (how = '已完成') => headline(page).filter({ hasText: how }).waitFor();
const row = (name: string) => page.getByRole('link', { name, exact: true });
const questions = () => page.getByTestId('chat-user').allTextContents();

test("the phone's question is seen on the computer, where its card is answered", async () => {
  const turn = peers.phone.ask('运行 手机的命令');
  await row('运行 手机的命令').click();
  await approve(page);
  await ended();
  await expect.poll(() => turn.isFinal, WAIT).toBe(true);
  expect(turn.answer).not.toBe('');

  const topic = peers.phone.topic('运行 手机的命令')!;
  const next = peers.phone.ask('运行 第二个命令', topic);
  await page.getByTestId('approval-card').waitFor();
  // The card on the page doesn't prove that the phone has received it too. `answerCard` looks for
  // it in `next.directives`, so this wait must come first.
  await expect.poll(() => next.directives.length, WAIT).toBe(1);
  peers.phone.answerCard(topic, next, '本次允许');
  await expect.poll(() => next.isFinal, WAIT).toBe(true);
  await ended();
  expect(await page.getByTestId('approval-card').count()).toBe(0);

  const stopped = peers.phone.ask('慢慢讲', topic);
  await page.getByText('第 2 秒').first().waitFor();
  peers.phone.stop(stopped);
  await ended('已停止');
  await expect.poll(() => stopped.isFinal, WAIT).toBe(true);
  // Two commands and the stopped question make 3. The phone also repeats each question in topic
  // updates, which must not add messages.
  expect(await questions()).toHaveLength(3);

  await restartApp();
  await row('运行 手机的命令').click();
  await expect.poll(questions, WAIT).toHaveLength(3);
});

test("the phone answers a card of the computer's task, goes on with the task, renames and deletes it", async () => {
  await startTask(page, '运行 电脑的命令');
  await page.getByTestId('approval-card').waitFor();
  const topic = () => peers.phone.topic('电脑的命令')!;
  // The topic is missing until the computer's report arrives; `?.` turns that into a failed
  // attempt that the poll repeats.
  await expect.poll(() => topic()?.turns[0]?.directives.length, WAIT).toBeGreaterThan(1);
  peers.phone.answerCard(topic(), topic().turns[0]!, '本次允许');
  await ended();
  await expect.poll(() => topic().turns[0]!.isFinal, WAIT).toBe(true);

  const next = peers.phone.ask('手机接着问', topic());
  await expect.poll(() => next.isFinal, WAIT).toBe(true);
  await ended();
  await ask(page, '电脑再问');
  await expect.poll(() => topic().turns.at(-1), WAIT).toMatchObject({ isFinal: true, question: '电脑再问' });
  expect(await questions()).toHaveLength(3);

  // Keeps the object, because `topic()` searches by title and would find nothing after the
  // renaming.
  const deleted = topic();
  peers.phone.rename(deleted, '手机起的名字');
  await row('手机起的名字').waitFor();
  peers.phone.delete(deleted);
  await row('手机起的名字').waitFor({ state: 'detached' });
});
