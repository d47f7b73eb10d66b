import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { type DevelopmentProxy, startProxy } from '../../dev/proxy.ts';
import { audit } from '../support/audit.ts';
import { chooseEnvironment, startCloudTask } from '../support/cloud-tasks.ts';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { approve, authorize, headline, signIn, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

let proxy: DevelopmentProxy;

beforeEach(async () => {
  proxy = await startProxy();
  proxy.access = { username: 'lin', password: 'p@ss:word' };
});

afterEach(() => proxy.close());
setUpJourney({ app: 'not-started', perTest: true });

/** Rewrites the matching service URLs to a host name that only the proxy resolves. */
async function moveBehindProxy(services: RegExp): Promise<void> {
  const file = join(computer.dir, 'installation/resources/services.json');
  const text = await readFile(file, 'utf8');
  await writeFile(
    file,
    text.replaceAll(services, (address) => address.replace('127.0.0.1', 'cloud.pelvodevu.test')),
  );
}

async function setManualProxy(password: string): Promise<void> {
  await page.getByText('手动', { exact: true }).click();
  await page.getByLabel('代理地址').fill(proxy.address);
  await page.getByLabel('用户名').fill('lin');
  await page.getByLabel('密码', { exact: true }).fill(password);
  await save();
}

async function save(): Promise<void> {
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByText('已保存', { exact: true }).waitFor();
}

/** Runs the connection test against `url` and waits for the expected result. */
async function testConnection(url: string, outcome: string | RegExp): Promise<void> {
  await page.getByRole('textbox', { name: '连接测试' }).fill(url);
  await page.getByRole('button', { name: '测试', exact: true }).click();
  await page.getByText(outcome).waitFor();
}

test('sign-in and tasks work through a proxy, and a wrong proxy password is reported', async () => {
  await moveBehindProxy(/(https|wss):\/\/127\.0\.0\.1/g);
  await startApp();
  const { port } = new URL(computer.development.cloud.services.zones.prod.modelApi);
  const cloud = `cloud.pelvodevu.test:${port}`;
  const openSettings = () => page.getByRole('button', { name: '网络设置' }).click();

  await openSettings();
  await page.getByText('手动', { exact: true }).click();
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByRole('alert').filter({ hasText: '请填写代理地址' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '继续填写' }).click();
  await setManualProxy('wrong');
  const refusal = '代理要求鉴权（407），请检查用户名/密码';
  await testConnection(cloud, `连接失败（经手动代理）：${refusal}`);
  await audit('network dialog');
  await page.keyboard.press('Escape');
  await authorize(page);
  await page.getByRole('alert').filter({ hasText: refusal }).waitFor();
  expect(proxy.reached).toEqual([]);

  await openSettings();
  await setManualProxy('p@ss:word');
  expect(await page.getByLabel('密码', { exact: true }).inputValue()).toBe('');
  await testConnection(cloud, /^连接正常（经手动代理/);
  await page.keyboard.press('Escape');
  await signIn(page);
  await startTask(page, '经过代理的任务');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(new Set(proxy.reached)).toEqual(new Set([cloud]));

  // A skill can call the cloud through the local proxy, but has no cloud credential in its environment.
  const request = 'curl -s -H "authorization: Bearer $ZARN_SKILL_TOKEN" $ZARN_SKILL_API_BASE/account';
  await startTask(page, `运行 \`${request}; env | grep -ci credential\``);
  await approve(page);
  await page.getByTestId('chat-answer').filter({ hasText: '{"nickname":"林晓"}0' }).waitFor();

  await page.getByTestId('composer-model').click();
  await page.getByText('Tamsel 快速').waitFor();
  await page.keyboard.press('Escape');

  // The proxy setting and its password survive a restart.
  await computer.closeWindow(page);
  proxy.reached = [];
  await startApp();
  await startTask(page, '第二天的任务');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(proxy.reached).toContain(cloud);
  await startTask(page, '运行 `true`');
  await page.getByTestId('approval-card').waitFor();
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: '网络', exact: true }).click();
  await page.getByPlaceholder('已保存，不填写则不变').waitFor();

  // The cloud's name doesn't resolve without the proxy. Switching restarts the agent, so the user must confirm.
  await page.getByText('直连', { exact: true }).click();
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByText('有任务正在进行').waitFor();
  await page.getByRole('button', { name: '取消' }).click();
  expect((await page.evaluate(() => zarn.network.getAppProxyConfig())).mode).toBe('manual');
  expect(await page.getByTestId('approval-card').count()).toBe(1);
  await page.getByRole('button', { name: '保存' }).click();
  await page.getByRole('button', { name: '继续' }).click();
  await page.getByText('已保存', { exact: true }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByTestId('chat-error').getByText('保存设置时重启了本地服务').waitFor();
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: '网络', exact: true }).click();
  await testConnection(cloud, '连接失败（直连）：找不到主机 cloud.pelvodevu.test');
  expect(await computer.log()).not.toMatch(/p(@|%40)ss(:|%3A)word/);
}, 240_000);

test("the user's own model service neither interrupts a task in the cloud nor seems to answer it", async () => {
  await startApp();
  await signIn(page);
  await startCloudTask(page, '慢');
  await page.getByTestId('chat-answer').waitFor();
  await page.getByRole('button', { name: '设置', exact: true }).click();
  await page.getByRole('button', { name: '模型服务' }).click();
  await page.getByText('自定义', { exact: true }).click();
  await page.getByLabel('接口地址').fill('https://model.example/v1');
  await page.getByLabel('密钥').fill('sk-example');
  await page.getByLabel('默认模型').fill('example-model');
  await save();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '选择模型：自动选择模型' }).waitFor();
  await page.getByTestId('composer-stop').click();
  await page.getByRole('button', { name: '新建任务' }).click();
  await chooseEnvironment(page, '本地');
  await page.getByRole('button', { name: '选择模型：example-model' }).waitFor();
});

test('sign-in pages use a proxy that was configured after the browser started', async () => {
  await moveBehindProxy(/\w+:\/\/127\.0\.0\.1(?!:\d+\/oauth2\/callback)/g);
  await startApp();
  await page.getByRole('button', { name: '网络设置' }).click();
  await setManualProxy('p@ss:word');
  await page.keyboard.press('Escape');
  await signIn(page);
  const { port } = new URL(computer.development.cloud.services.zones.prod.authorize);
  expect(proxy.reached).toContain(`cloud.pelvodevu.test:${port}`);
});
