import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { chooseEnvironment } from '../support/cloud-tasks.ts';
import { computer, control, fakeProgram, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

const ended = () => headline(page).filter({ hasText: '已完成' }).waitFor();

/** Doesn't wait for the task's page, which closes at once if the task is refused. */
async function askCloud(text: string): Promise<void> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await chooseEnvironment(page, '云端');
  await ask(page, text);
}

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
    await expect.poll(() => page.getByTestId('chat-headline').filter({ hasText: '已完成' }).count()).toBe(2);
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
    await askCloud('给云端的问题');
    await page.getByRole('dialog').getByText('云端连接失败，请检查网络').waitFor();
    await expect.poll(() => page.evaluate(async () => (await zarn.chat.listConversations()).conversations)).toEqual([]);
    expect(await page.getByRole('textbox', { name: '任务描述', includeHidden: true }).innerText()).toContain(
      '给云端的问题',
    );
  });
});

describe('while the credential service fails', () => {
  setUpJourney({
    async prepare() {
      // Inherited, so that the first request doesn't remove it.
      control.failNext = Object.create({ '/credential/v1/create': 500 }) as Record<string, number>;
      await writeFile(join(computer.dir, '说明.txt'), '内容');
      await fakeProgram('zenity', `echo '${join(computer.dir, '说明.txt')}'`);
    },
  });

  test.runIf(process.platform === 'linux')(
    'nobody is told to sign in again, and everything works afterwards',
    async () => {
      const reason = '账号服务暂时不可用，请稍后重试';
      await startTask(page, '你好');
      await expect.poll(() => page.getByTestId('chat-error').textContent()).toContain(reason);
      expect(await page.getByTestId('chat-error').textContent()).not.toContain('登录');

      await page.getByRole('button', { name: '新建任务' }).click();
      await page.getByTestId('composer-add').click();
      await page.getByRole('menuitem', { name: '添加文件' }).click();
      await page.getByTestId('composer-upload-error').getByText(`「说明.txt」${reason}`).waitFor();
      await page.getByRole('button', { name: '移除 说明.txt' }).click();

      await askCloud('调研行业');
      const notice = page.getByRole('dialog', { name: '提示' });
      await notice.getByText(reason).waitFor();
      await notice.getByRole('button', { name: '知道了' }).click();

      control.failNext = {};
      await ask(page, '');
      await ended();
    },
  );
});
