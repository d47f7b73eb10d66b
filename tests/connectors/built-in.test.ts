/*
 * Drives the running app through its connector market and connects a range of services, each with
 * its own way to sign in. The faked xdg-open and xclip write what they receive into files of the
 * test computer's folder, and the tests read those files where a user would look at a browser or a
 * clipboard. A sign-in thus runs in two halves: connect presses the button on a card, and agree
 * answers the page that the app then opened.
 */
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { sdkArchive } from '../../dev/vendor-tools/publish.ts';
import { VENDOR_KEY } from '../../dev/vendor-tools/tool-files.ts';
import { audit } from '../support/audit.ts';
import { computer, fakeProgram, page, setUpJourney } from '../support/journey.ts';
import { approve, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

// Each call of a fake overwrites its file, so only the latest address and the latest clipboard
// text can be read. npm takes variables that start with npm_config_ as settings, and this one
// exempts the local host from a proxy.
setUpJourney({
  async prepare() {
    await fakeProgram('xdg-open', `echo "$1" > "${computer.dir}/opened"`);
    await fakeProgram('xclip', `cat > "${computer.dir}/clipboard"`);
    return { npm_config_noproxy: '127.0.0.1,localhost' };
  },
});

/**
 * A file that does not exist yet reads as empty text, so a poll can begin before the app has
 * called the fake program.
 */
const read = (name: string) => readFile(join(computer.dir, name), 'utf8').catch(() => '');
const skillIds = async () => (await page.evaluate(() => zarn.skills.list())).map(({ id }) => id);

/**
 * The returned card is a locator, which searches the page anew at each use. It therefore still
 * works after a reload or a change of route.
 */
async function connect(name: string) {
  await page.evaluate(() => (location.hash = '#/connectors'));
  await page.getByPlaceholder('搜索连接器').fill(name);
  const card = page.getByTestId('connector-card').filter({ hasText: name });
  await card.getByRole('button', { name: '连接', exact: true }).click();
  return card;
}

/** Agrees on the page that was opened last, once there is one. */
async function agree(): Promise<void> {
  // Waits for content and not for the file alone, because the shell creates the file before echo
  // has written the address.
  await expect.poll(() => read('opened'), { timeout: 60_000 }).toContain('tool=');
  const url = (await read('opened')).trim();
  // Without this, a second call would find the old address and answer the same page twice.
  await rm(join(computer.dir, 'opened'));
  await fetch(url, { method: 'POST', body: new URLSearchParams({ choice: 'allow' }) });
}

const skillCards = () => page.getByRole('list', { name: '已安装的技能' }).getByTestId('skill-card');

test('built-in connectors are connected in the market, called by the agent and unbound', async () => {
  const github = await connect('GitHub');
  await expect.poll(() => read('clipboard'), { timeout: 30_000 }).toBe('ABCD-1234');
  // The reload comes in the middle of the sign-in, and the code must still be shown afterwards.
  await page.reload();
  await github.getByText('请在打开的页面中输入授权码 ABCD-1234').waitFor();
  await github.getByRole('button', { name: 'GitHub', exact: true }).click();
  await page.getByRole('dialog').getByRole('button', { name: '打开授权页面' }).waitFor();
  await page.keyboard.press('Escape');
  // Its skill is already there, but of no use yet.
  expect(await skillIds()).toContain('github-cli');
  await page.evaluate(() => (location.hash = '#/skills/installed'));
  // count does not wait, so a built-in card must be visible first, or zero could just mean that
  // the list has not loaded. hasText ignores case, so 'github' would also find GitHub.
  await skillCards().filter({ hasText: '内置' }).first().waitFor();
  expect(await skillCards().filter({ hasText: 'github' }).count()).toBe(0);
  await agree();
  await skillCards().filter({ hasText: 'GitHub' }).getByText('来自连接器').waitFor({ timeout: 60_000 });
  await page.evaluate(() => (location.hash = '#/'));
  await page.getByRole('textbox', { name: '任务描述' }).press('/');
  await page.getByRole('option', { name: 'GitHub' }).click();
  await expect.poll(() => page.getByRole('textbox', { name: '任务描述' }).textContent()).toContain('GitHub');
  await page.evaluate(() => (location.hash = '#/connectors'));
  await github.getByText('已连接').waitFor();

  const registry = await connect('企查查');
  await page.getByLabel('API Key').fill(VENDOR_KEY);
  await page.keyboard.press('Enter');
  await registry.getByText('已连接 · 林晓').waitFor({ timeout: 60_000 });
  expect(await skillIds()).toEqual(expect.arrayContaining(['github-cli', 'qcc-cli']));

  await startTask(page, '运行 `qcc-cli hello`');
  await approve(page);
  await page.getByText(/命令已完成.*你好，林晓/).waitFor();

  expect(await page.evaluate(() => zarn.connectors.unbind('qcc'))).toMatchObject({ bound: false });
  expect(await skillIds()).not.toContain('qcc-cli');
});

// pages is the number of consent pages to answer before the status appears: 飞书 opens two, so agree
// runs twice, and 钉钉 opens none. A row with a key fills in a form instead.
test.each([
  { name: '钉钉', pages: 0, status: '已连接 · 林晓 · 示例公司' },
  { name: '飞书', pages: 2, status: '已连接 · 林晓' },
  { name: '企业微信', pages: 0, status: '已连接 · Bot demo-bot' },
  { name: '示例文档', pages: 1, status: '已连接 · 林晓' },
  { name: '示例会议', pages: 1, status: '已连接 · 林晓' },
  { name: '示例表单', pages: 1, status: '已连接 · 林晓' },
  { name: '示例地图', pages: 0, status: '已连接 · 林晓', key: VENDOR_KEY },
])('$name is installed and signed in its own way', async ({ name, pages, status, key }) => {
  const card = await connect(name);
  if (key) {
    await page.getByLabel('API Key').fill(key);
    await page.keyboard.press('Enter');
  }
  for (let count = 0; count < pages; count++) await agree();
  await card.getByText(status).waitFor({ timeout: 60_000 });
  expect(await computer.log()).not.toContain(VENDOR_KEY);
});

test('a connector asks for the archive of its SDK until it has one that works', async () => {
  const prompt = page.getByRole('dialog', { name: '安装ovq的前置依赖' });
  await connect('ovq');
  await prompt.waitFor();
  await audit('prerequisite of a connector');
  // Skipping still installs the connector but leaves it unconnected, so the second attempt below
  // gets the same prompt.
  await prompt.getByRole('button', { name: '跳过' }).click();
  await page.getByText('ovq 本体已安装，但缺少 Command Line Tools').waitFor({ timeout: 60_000 });

  const archive = join(computer.dir, '工具.zip');
  await writeFile(archive, sdkArchive('command-line-tools'));
  const card = await connect('ovq');
  // The path is entered in quotes and its file name is not ASCII; both must be accepted.
  await prompt.getByRole('textbox').fill(`"${archive}"`);
  await page.keyboard.press('Enter');
  await card.getByText('已连接').waitFor({ timeout: 60_000 });
  expect(await skillIds()).toContain('ovq-build');
});
