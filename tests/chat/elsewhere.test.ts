import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { page, setUpJourney } from '../support/journey.ts';
import { headline, startTask } from '../support/person.ts';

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

test('a turn started elsewhere appears after the finished one', async () => {
  const id = await finishTask('你好');
  await sendFromElsewhere(id, '列出文件');
  await page.getByTestId('chat-user').filter({ hasText: '列出文件' }).waitFor();
  expect(await page.getByTestId('chat-user').count()).toBe(2);
});

test('the open task closes once it has been deleted elsewhere', async () => {
  const other = await finishTask('第一个任务');
  const id = await finishTask('第二个任务');
  await page.evaluate((deleted) => zarn.chat.deleteConversation(deleted), id);
  // A recent task survives two listings without it, and the end of each turn reads the list.
  for (let turn = 0; turn < 3; turn += 1) await sendFromElsewhere(other, '你好');
  await page.getByTestId('chat-page').waitFor({ state: 'detached' });
});
