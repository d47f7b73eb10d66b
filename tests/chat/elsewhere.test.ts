import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { createInteractionId } from '../../dev/cloud/topics/topic-store.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { ask, headline, startTask } from '../support/person.ts';

setUpJourney();

declare const zarn: ZarnApi;

const openId = () => page.url().split('/').at(-1)!;

/** Starts a turn without the window's store, as another device would. */
async function sendFromElsewhere(conversationId: string, text: string): Promise<void> {
  await page.evaluate(([id, input]) => zarn.chat.send(id, input, { permissionProfile: 'default' }), [
    conversationId,
    text,
  ] as const);
  await expect.poll(() => page.evaluate(() => zarn.chat.listOpenTurns()), { timeout: 20_000 }).toEqual([]);
}

async function finishTask(text: string): Promise<string> {
  await startTask(page, text);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  return openId();
}

test('a turn started elsewhere appears after the finished one, even if both are equal', async () => {
  const id = await finishTask('你好');
  const counts = () => Promise.all(['chat-user', 'chat-answer'].map((part) => page.getByTestId(part).count()));
  await sendFromElsewhere(id, '你好');
  await expect.poll(counts, { timeout: 20_000 }).toEqual([2, 2]);
  await page.reload();
  await expect.poll(counts, { timeout: 20_000 }).toEqual([2, 2]);
});

test('the open task closes once it has been deleted elsewhere', async () => {
  const other = await finishTask('第一个任务');
  const id = await finishTask('第二个任务');
  await page.evaluate((deleted) => zarn.chat.deleteConversation(deleted), id);
  // A recent task survives two listings without it. The end of a turn reads the list, unless it is being read already.
  const openPages = async () => {
    await sendFromElsewhere(other, '你好');
    return page.getByTestId('chat-page').count();
  };
  await expect.poll(openPages, { timeout: 60_000 }).toBe(0);
});

test('found messages stay in place while the mouse is over them', async () => {
  const id = await finishTask('甲报价 1 万元');
  await finishTask('乙报价 2 万元');
  await page.getByRole('button', { name: '搜索', exact: true }).click();
  const field = page.getByRole('dialog').getByRole('textbox');
  await field.fill('报价');
  const hits = page.getByTestId('search-hit').filter({ hasText: '我 · ' });
  const found = async () => (await hits.locator('mark').locator('..').allTextContents()).join('/');
  await expect.poll(found).toBe('乙报价 2 万元/甲报价 1 万元');
  await hits.first().hover();
  await sendFromElsewhere(id, '丙报价 3 万元');
  await expect.poll(found).toBe('乙报价 2 万元/甲报价 1 万元/丙报价 3 万元');
  await field.hover();
  await expect.poll(found).toBe('丙报价 3 万元/乙报价 2 万元/甲报价 1 万元');
  await page.keyboard.press('Escape');
});

/** Reports an answer as another device does while it receives it. */
function reporter(title: string) {
  const sync_interaction_id = createInteractionId();
  return (streamingText: string, isFinal: boolean) => {
    const payload = { streamingText, contextText: streamingText, isFinal };
    const directives = [{ header: { namespace: 'UserInteraction', name: 'DisplayStreamingText' }, payload }];
    computer.development.cloud.topics.record(
      ACCOUNTS[0].uid,
      { conv_id: `conv-${sync_interaction_id}`, title, sandboxtype: 'cloud' },
      { sync_interaction_id, query: { content: '写一份总结' }, response: { content: '', directives } },
    );
  };
}

test('an answer that another device is still receiving has no actions yet', async () => {
  const report = reporter('另一台电脑的任务');
  report('第一段', false);
  await page.getByRole('link', { name: '另一台电脑的任务' }).click();
  await headline(page).filter({ hasText: '正在生成' }).waitFor();
  const vote = page.getByRole('button', { name: '有帮助', exact: true });
  expect(await vote.count()).toBe(0);
  report('第一段和第二段', true);
  await vote.waitFor();
});

test('a question waits until another device has its answer', async () => {
  const report = reporter('手机上的任务');
  report('第一段', false);
  await page.getByRole('link', { name: '手机上的任务' }).click();
  await headline(page).filter({ hasText: '正在生成' }).waitFor();
  await ask(page, '再短一点');
  await page.getByTestId('composer-queue').getByText('1 条消息将在本轮结束后依次发送').waitFor();
  expect(await page.getByTestId('chat-user').count()).toBe(1);
  report('第一段和第二段', true);
  await page.getByTestId('chat-user').filter({ hasText: '再短一点' }).waitFor();
  await expect.poll(() => page.getByTestId('chat-answer').count(), { timeout: 20_000 }).toBe(2);
});
