/*
 * Breaks one thing at a time and checks that the app says so and recovers: stored page settings,
 * the agent program, a script of the page, the artifact index. With `not-started` and `perTest`,
 * each test prepares its fault first where the fault has to exist at launch, and then calls
 * `startApp` and signs in. Faults of the agent are made by replacing files of the installation,
 * and the tests then watch the health banner until the repair has worked.
 */
import { copyFile, readdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { AGENT_PROGRAM } from '#shared/agent/agent-files';
import { programFile } from '#shared/agent/program-command';
import type { ZarnApi } from '#shared/bridge/contract';
import { layOutProgram } from '../../dev/agent/layout.ts';
import { audit } from '../support/audit.ts';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { ask, headline, signIn, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

setUpJourney({ app: 'not-started', perTest: true });

test('full access stays withdrawn when the browser loses its latest writes', async () => {
  await startApp();
  await signIn(page);
  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '完全访问' }).click();
  await page.getByRole('button', { name: '允许' }).click();
  await ask(page, '你好');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // Taken while full access is still on, to be put back after it has been withdrawn.
  const stored = await page.evaluate(() => Object.entries<string>(localStorage));

  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '默认权限' }).click();
  // The page's storage now says full access again, as if the withdrawal had not been written. The
  // next start must show 默认权限 all the same.
  await page.evaluate((entries) => entries.forEach(([key, value]) => localStorage.setItem(key, value)), stored);
  await computer.closeWindow(page);

  await startApp();
  await page.getByRole('link', { name: '你好' }).first().click();
  await page.getByTestId('chat-page').getByTestId('composer-permission').filter({ hasText: '默认权限' }).waitFor();
  // The core holds the limit even against a page that asks for more.
  await page.evaluate(async () => {
    const [conversationId] = Object.keys(await zarn.permissions.listLimits());
    await zarn.chat.send(conversationId!, '写文件：要问.md', { permissionProfile: 'full_access' });
  });
  // Writing a file must ask, although the message was sent with `full_access`. One pending
  // approval proves that the request didn't raise the limit.
  await expect.poll(() => page.evaluate(() => zarn.approvals.list())).toHaveLength(1);
});

test('a missing agent is reported, and the repair starts it once it is back', async () => {
  const program = join(computer.dir, 'installation/resources', AGENT_PROGRAM);
  // Renamed and not deleted, so that the same program can be put back below.
  await rename(program, `${program}.gone`);
  await startApp();
  await signIn(page);
  const banner = page.getByTestId('health-banner');
  await banner.getByText('PelvoDevu 未安装').waitFor();
  await audit('missing agent');
  await page.getByRole('navigation', { name: '页面' }).getByRole('link', { name: '技能' }).click();
  await page.getByRole('button', { name: '已安装', exact: true }).click();
  await page.getByText('技能列表读取失败，请重试').waitFor();
  const repair = banner.getByRole('button', { name: '一键修复' });
  await repair.click();
  await page.getByText('修复未成功：PelvoDevu 本地运行时未安装，请重新安装 PelvoDevu').waitFor();
  await repair.waitFor();
  // The program has to be back before the repair is called, as the repair above failed without it.
  await rename(`${program}.gone`, program);
  // What the button does, which is gone as soon as something else has started the agent.
  await page.evaluate(() => zarn.setup.repair());
  // Less than the 30 seconds until the next check, which would start the agent too.
  await banner.waitFor({ state: 'hidden', timeout: 20_000 });
  await page.getByTestId('skill-card').first().waitFor();
});

test('an agent that never answers is reported in the end, and can be restarted', async () => {
  const program = join(computer.dir, 'installation/resources', programFile(AGENT_PROGRAM));
  const silent = join(computer.dir, 'silent.cjs');
  const agent = join(computer.dir, 'agent.cjs');
  // Saved before `layOutProgram` replaces the program, so that the working agent can be laid out
  // again at the end.
  await copyFile(program, agent);
  // Reading standard input keeps the process alive, but it writes nothing. To the app the agent
  // seems to run and yet gives no answer.
  await writeFile(silent, 'process.stdin.resume();');
  await layOutProgram(program, silent, process.execPath);
  await startApp();
  await signIn(page);
  const banner = page.getByTestId('health-banner');
  await banner.getByText('正在与 PelvoDevu 建立连接').waitFor({ timeout: 40_000 });
  // A screen reader would read the whole text anew every second.
  const spoken = page.getByRole('status');
  // Waits for `attached` and not for visible, as this text need not be seen. The seconds waited
  // must stay out of it, which the next line checks.
  await spoken.getByText('正在与 PelvoDevu 建立连接').waitFor({ state: 'attached' });
  expect(await spoken.getByText('已等待').count()).toBe(0);
  // Puts the page's clock 400 seconds ahead, so the limit for an answer is passed without the
  // wait. Timers keep running under a fixed time, so the page can still notice.
  await page.clock.setFixedTime(Date.now() + 400_000);
  await banner.getByText('助手没有响应').waitFor();
  await layOutProgram(program, agent, process.execPath);
  await banner.getByRole('button', { name: '一键修复' }).click();
  await banner.waitFor({ state: 'hidden', timeout: 40_000 });
});

test('an error in a dialog does not leave the window blank', async () => {
  await startApp();
  await signIn(page);
  const body = 'throw new Error("broken")';
  // The script throws as soon as it is loaded. The reload after it drops a copy that the page may
  // already hold, so that opening the settings meets the broken one.
  await page.route('**/settings-page-*.js', (route) => route.fulfill({ contentType: 'text/javascript', body }));
  await page.reload();
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('alert').filter({ hasText: '页面出错了' }).waitFor();
  await audit('page error');
  await page.getByRole('button', { name: '重试' }).click();
  // The start page is usable again after 重试, though the settings script is still broken.
  await page.getByRole('button', { name: '新建任务' }).waitFor();
});

test('safe mode lists artifacts without an index', async () => {
  await startApp({}, ['--safe-mode']);
  await signIn(page);
  await startTask(page, '你好');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(await page.evaluate(() => zarn.files.listConversationArtifacts())).toMatchObject({ ok: true });
  const files = await readdir(computer.dataDir, { recursive: true });
  // The recursive listing gives paths relative to the data folder, so the name is searched for
  // within them. This also covers files whose names merely begin with it.
  expect(files.filter((name) => name.includes('conversation-artifacts.db'))).toEqual([]);
});
