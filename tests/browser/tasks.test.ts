import { describe, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { DIALECTS } from '../support/dialects.ts';
import { attachToWindow, computer, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { approve, startTask } from '../support/person.ts';
import { conversationOnScreen, skillEnvironment } from '../tools/skill-client.ts';
import { BrowserClient } from './browser-client.ts';

declare const zarn: ZarnApi;

const form = () => `${computer.development.cloud.web}form`;

async function startTaskIn(project: string, text: string): Promise<void> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name: project, exact: true }).click();
  await startTask(page, text);
}

describe.each(DIALECTS)('with the $dialect dialect', ({ env }) => {
  setUpJourney({ prepare: async () => ({ ...env, ZARN_TOOL_GUARD: 'on' }) });

  test('tasks of one project use web pages side by side', async () => {
    await page.evaluate(() => zarn.workspaces.create('季度项目'));
    await page.reload();
    await startTaskIn('季度项目', '迟答 600');
    await page.getByTestId('composer-stop').waitFor();
    await startTaskIn('季度项目', `网页报名 ${form()}`);
    await approve(page, '会话内记住');
    await page.getByText('网页显示：报名成功：林晓，上海，已同意').waitFor({ timeout: 90_000 });
  });
});

describe('with a tray icon', () => {
  setUpJourney({
    async prepare() {
      await fakeProgram('notify-send');
      await fakeProgram('yad', 'exec sleep 600');
      // Lists the icon's window as nested in a tray.
      await fakeProgram('xwininfo', `echo "        0x1 (\\"yad\\" \\"tray-icon-$PPID\\")"`);
    },
  });

  test.runIf(process.platform === 'linux')('the agent can use web pages after the window was closed', async () => {
    const client = new BrowserClient(await skillEnvironment(), conversationOnScreen());
    const closeWindow = async () => {
      await page.close();
      await computer.forgetWindow();
      await expect.poll(async () => (await client.call('health')).tabs).toBe(0);
    };
    const before = await client.open(form());
    await closeWindow();
    expect((await before.find('#name')).tag).toBe('input');
    await attachToWindow();

    await closeWindow();
    const opened = await Promise.all([client.open(`${form()}?a`), client.open(`${form()}?b`)]);
    for (const tab of opened) expect((await tab.find('#name')).tag).toBe('input');
    await attachToWindow();
    await page.getByRole('tab', { name: '活动报名' }).nth(2).waitFor();
  });
});
