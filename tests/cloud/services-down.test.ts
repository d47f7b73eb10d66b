import { describe, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

const ended = () => headline(page).filter({ hasText: '已完成' }).waitFor();

describe.each([500, 'silent'] as const)('with every cloud handshake ending as %s', (handshake) => {
  setUpJourney({
    async prepare() {
      for (const service of [control.cloudAgent, control.reports, control.phoneCloud]) service.handshake = handshake;
    },
  });

  test('a local task runs, and can be renamed and deleted', async () => {
    await startTask(page, '写文件：清单.md');
    await approve(page);
    await ended();
    await ask(page, '你好');
    await expect
      .poll(() => page.getByTestId('chat-headline').filter({ hasText: '已完成' }).count(), { timeout: 10_000 })
      .toBe(2);
    await restartApp();
    await page.getByRole('link', { name: '写文件：清单.md' }).click();
    await page.getByTestId('chat-answer').nth(1).waitFor();
    await ask(page, '慢慢讲');
    await page.getByText('第 1 秒').waitFor();
    await page.getByTestId('composer-stop').click();
    await headline(page).filter({ hasText: '已停止' }).waitFor();
    const left = await page.evaluate(async (id) => {
      await zarn.chat.renameConversation(id, '新的名字');
      await zarn.chat.deleteConversation(id);
      return (await zarn.chat.listConversations()).conversations;
    }, page.url().split('/').at(-1)!);
    expect(left).toEqual([]);
  });

  test.runIf(handshake === 500)('a cloud task is refused and leaves nothing behind', async () => {
    await startCloudTask(page, '给云端的问题');
    await page.getByRole('dialog').getByText('云端连接失败，请检查网络').waitFor();
    await expect.poll(() => page.evaluate(async () => (await zarn.chat.listConversations()).conversations)).toEqual([]);
    expect(await page.getByRole('textbox', { name: '任务描述', includeHidden: true }).innerText()).toContain(
      '给云端的问题',
    );
  });
});
