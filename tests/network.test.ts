/*
 * Takes one simulated computer through a proxy that demands a name and password, while the cloud's
 * address is rewritten to a host name that a direct connection can't resolve. The single test is
 * one long story, in which each part builds on the settings left by the part before: a wrong
 * password, the right one, a skill's command, a restart and finally no proxy. What `proxy.reached`
 * holds shows whether traffic really took that way.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { type DevelopmentProxy, startProxy } from '../dev/proxy.ts';
import { TestComputer } from './support/application.ts';
import { authorize, headline, signIn, startTask } from './support/person.ts';

declare const zarn: ZarnApi;

let computer: TestComputer;
let proxy: DevelopmentProxy;

beforeAll(async () => {
  computer = await TestComputer.create();
  proxy = await startProxy();
  // `@` and `:` separate the parts of a proxy URL, so this password gets through only if it is
  // escaped wherever it becomes part of one.
  proxy.access = { username: 'lin', password: 'p@ss:word' };
  // The cloud under a name that only the proxy can find. Sign-in pages are the browser's.
  const file = join(computer.dir, 'installation/resources/services.json');
  const services = await readFile(file, 'utf8');
  await writeFile(file, services.replaceAll(/(https|wss):\/\/127\.0\.0\.1/g, '$1://cloud.pelvodevu.test'));
});

afterAll(async () => {
  await computer.dispose();
  await proxy.close();
});

const choose = (page: Page, password: string, username = 'lin') =>
  page.evaluate((manual) => zarn.network.setAppProxyConfig({ mode: 'manual', manual }), {
    address: proxy.address,
    username,
    password,
  });
const reach = (page: Page, url: string) => page.evaluate((address) => zarn.network.testAppProxy(address), url);

test('behind a proxy the user signs in and works, and learns what is wrong with its password', async () => {
  let page = await computer.start();
  const { port } = new URL(computer.development.cloud.services.zones.prod.modelApi);
  const cloud = `cloud.pelvodevu.test:${port}`;

  // Saving doesn't test the password, so even a wrong one gives `ok: true`. The 407 shows up at
  // the first use.
  expect(await choose(page, 'wrong')).toEqual({ ok: true });
  await authorize(page);
  await page.getByRole('alert').filter({ hasText: '代理要求鉴权（407），请检查用户名/密码' }).waitFor();
  expect(await reach(page, cloud)).toMatchObject({ ok: false, via: '经手动代理', status: 407 });
  expect(proxy.reached).toEqual([]);

  await choose(page, 'p@ss:word');
  // A 404 counts as success here, because it proves that the cloud itself answered through the
  // proxy.
  expect(await reach(page, cloud)).toMatchObject({ ok: true, via: '经手动代理', status: 404, postStatus: 404 });
  await signIn(page);
  await startTask(page, '经过代理的任务');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(new Set(proxy.reached)).toEqual(new Set([cloud]));

  // A skill asks the cloud for whom it works, and has nothing that would open the cloud to it.
  const request = 'curl -s -H "authorization: Bearer $ZARN_SKILL_TOKEN" $ZARN_SKILL_API_BASE/account';
  // `grep -c` prints the number of matching lines. `curl` adds no line break after the account's
  // JSON, so a count of zero stands directly behind the closing brace in the expected answer.
  await startTask(page, `运行 \`${request}; env | grep -ci credential\``);
  await page.getByTestId('approval-card').waitFor();
  await page.waitForTimeout(500);
  await page.getByText('本次允许').click();
  await page.getByTestId('chat-answer').filter({ hasText: '{"nickname":"林晓"}0' }).waitFor();

  await page.getByTestId('composer-model').click();
  await page.getByText('Tamsel 快速').waitFor();
  await page.keyboard.press('Escape');

  // The setting, its password and the work outlive the program.
  await computer.closeWindow(page);
  // Emptied so that the later check can be met only by traffic after the restart.
  proxy.reached = [];
  page = await computer.start();
  await startTask(page, '第二天的任务');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(proxy.reached).toContain(cloud);
  const config = await page.evaluate(() => zarn.network.getAppProxyConfig());
  expect(config).toMatchObject({ mode: 'manual', manual: { username: 'lin', hasPassword: true } });

  // Straight, nobody knows the cloud.
  await page.evaluate(() => zarn.network.setAppProxyConfig({ mode: 'none' }));
  // Which of the two codes appears depends on how the machine's resolver fails.
  const error = expect.stringMatching(/ENOTFOUND|EAI_AGAIN/) as string;
  expect(await reach(page, cloud)).toMatchObject({ ok: false, via: '直连', error });
  // Matches the password in plain, percent-encoded and half-encoded form, such as `p%40ss%3Aword`.
  expect(await computer.log()).not.toMatch(/p(@|%40)ss(:|%3A)word/);
});
