/*
 * Takes the connector market and the composer's connector menu through connecting, calling,
 * updating, disabling and unbinding, against a simulated cloud whose faults and versions are set
 * through control. The tests share one app and one user and build on each other, so their order
 * matters: connections, package versions, the composer's choice and even an open dialog carry over
 * from one to the next. Browser sign-ins go through a file: the fake xdg-open stores the address,
 * openedPage takes it out, and a plain fetch plays the part of the browser.
 */
import { appendFileSync, existsSync, readFileSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { DATA_DIR_NAME } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import type { ZarnApi } from '#shared/bridge/contract';
import { UNITS_TOKEN } from '../../dev/connectors/samples.ts';
import { audit } from '../support/audit.ts';
import { computer, control, fakeProgram, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

/**
 * A function, so that the folder is looked up when a test or prepare runs and not while the module
 * loads.
 */
const openedFile = () => join(computer.dir, 'opened');
setUpJourney({
  // The address goes to a second file that is then renamed, so the file appears with its full
  // content. openedPage relies on this, because it waits only until the file exists.
  prepare: () =>
    fakeProgram('xdg-open', `echo "$1" > "${openedFile()}.new"; mv "${openedFile()}.new" "${openedFile()}"`),
});

/**
 * Names match as substrings by default, and '连接' would then also find '已连接'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const card = (name: string) => page.getByTestId('connector-card').filter({ hasText: name });
/**
 * Matches the start of the name only, since an entry can carry more text after it, such as a note
 * that it is disabled.
 */
const menuItem = (name: string) => page.getByRole('menuitem', { name: new RegExp(`^${name}`) });

/**
 * Takes the first folder under users, which presumes that a single user has signed in on this
 * computer.
 */
function userRoot(): string {
  const users = join(computer.dataDir, DATA_DIR_NAME, 'users');
  return join(users, readdirSync(users)[0]!);
}

async function openMarket(): Promise<void> {
  await page.getByRole('link', { name: '技能' }).first().click();
  await page.getByRole('link', { name: '连接器', exact: true }).click();
}

async function openComposerMenu(): Promise<void> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('composer-add').click();
  await menuItem('连接器').click();
}

/**
 * Clears the current choice before it picks, so that the next turn has just this one connector
 * whatever earlier tests selected.
 */
async function pickOnly(name: string): Promise<void> {
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('composer-connectors').click();
  await menuItem('不指定连接器').click();
  await openComposerMenu();
  await menuItem(name).click();
  await closeMenus();
}

async function closeMenus(): Promise<void> {
  // Clicks near the top edge of the text box and then waits until no menu is left, so that the
  // next step starts without one.
  await page.getByRole('textbox', { name: '任务描述' }).click({ position: { x: 500, y: 5 } });
  await expect.poll(() => page.getByRole('menu').count()).toBe(0);
}

/** Returns the address that the app opened in the user's browser. */
async function openedPage(): Promise<string> {
  await expect.poll(() => existsSync(openedFile()), { timeout: 30_000 }).toBe(true);
  const url = readFileSync(openedFile(), 'utf8').trim();
  // Removes the address once it is read, so that the next call waits for a new page and does not
  // return this one again.
  rmSync(openedFile());
  return url;
}

/**
 * The message is the same for each connector. Which one gets called depends on the composer's
 * choice, so callers select it first and tell the results apart by the expected answer.
 */
async function runTurn(answer: RegExp): Promise<void> {
  await startTask(page, '帮我处理一下');
  await approve(page);
  await page.getByText(answer).waitFor();
}

test('a connector without a sign-in is found, connected and called from an example', async () => {
  // Offers the second release from the start. The test of refused packages expects it as 1.1.0 and
  // then goes back to 1 to provoke a rollback.
  control.connectors.versions['text-tools'] = 2;
  const input = page.getByTestId('composer-input');
  await input.fill('写到一半的任务');
  await openMarket();
  await card('云便签').waitFor();
  await audit('connectors');
  await page.getByRole('searchbox').fill('字数');
  await expect.poll(() => page.getByTestId('connector-card').count()).toBe(1);
  await button('字数统计').click();
  await button('统计这段话有多少字').click();
  await page.getByRole('dialog').getByText('已连接').waitFor();
  await audit('connector details');
  await button('统计这段话有多少字').click();
  await page.getByTestId('composer-connectors').getByText('字数统计').waitFor();
  // The example has replaced the half-written draft. Undo must bring the draft back and redo the
  // example, and each filter makes the key press wait until the text of the step before is there.
  await input.filter({ hasText: '统计这段话有多少字' }).press('Control+z');
  await input.filter({ hasText: '写到一半的任务' }).press('Control+y');
  await ask(page, '？');
  await approve(page);
  await page.getByText(/连接器返回.*"characters":5/).waitFor();
});

test('the composer hands a token connector over to the prompt, which reports a wrong token', async () => {
  await openComposerMenu();
  await menuItem('单位换算').waitFor();
  await audit('connector menu');
  await menuItem('单位换算').click();
  await page.getByLabel('访问令牌').fill('wrong');
  await audit('credential prompt');
  await page.keyboard.press('Enter');
  await card('单位换算')
    .getByText(/授权无效/)
    .waitFor();

  await button('单位换算').click();
  const detail = page.getByRole('dialog', { name: '单位换算', exact: true });
  await detail.getByRole('button', { name: '连接' }).click();
  await page.getByLabel('访问令牌').waitFor();
  // Closing the prompt without a token must leave the connector in a state from which it can be
  // connected again.
  await page.keyboard.press('Escape');
  await detail.getByRole('button', { name: '连接' }).click();
  // The token has a space on either side, as a careless paste might, and must be accepted all the
  // same.
  await page.getByLabel('访问令牌').fill(` ${UNITS_TOKEN} `);
  await page.getByRole('dialog', { name: '连接单位换算' }).getByRole('button', { name: '连接' }).click();
  await detail.getByText('已连接').waitFor();
  await page.keyboard.press('Escape');

  await pickOnly('单位换算');
  await runTurn(/连接器返回.*8\.04672/);
});

test('a package that was changed, has a foreign signature or is older is refused', async () => {
  const { packFaults, versions } = control.connectors;
  const detail = page.getByRole('dialog', { name: '字数统计', exact: true });
  await openMarket();
  await button('字数统计').click();
  await detail.getByText(/· 1\.1\.0$/).waitFor();
  await detail.getByText('当前已是最新版本').waitFor();
  const installed = join(userRoot(), 'connectors-v2/packages/text-tools/versions');
  // One added space is enough to make the installed copy differ from the package it came from.
  appendFileSync(join(installed, readdirSync(installed)[0]!, 'tool.cjs'), ' ');
  await detail.getByRole('button', { name: '解绑' }).click();
  await button('确认解绑').click();

  const refusals = [
    ['changed', '连接器安装文件完整性校验失败'],
    ['foreign-key', '连接器包签名校验失败'],
    ['escape', '安装包含有越出目录的非法路径，已拒绝'],
  ] as const;
  // Each fault has a message of its own, so a wait cannot be satisfied by the alert that the
  // previous round left behind.
  for (const [fault, message] of refusals) {
    packFaults['text-tools'] = fault;
    await detail.getByRole('button', { name: '连接' }).click();
    await detail.getByRole('alert').getByText(message).waitFor();
  }
  delete packFaults['text-tools'];
  // The package itself is sound again, but release 1 is offered after release 2 was installed, and
  // that step back must be refused. Release 2 is restored below for the tests that follow.
  versions['text-tools'] = 1;
  await detail.getByRole('button', { name: '连接' }).click();
  await detail.getByRole('alert').getByText('连接器发布序号回退或冲突').waitFor();
  versions['text-tools'] = 2;
  await page.keyboard.press('Escape');
});

test('connectors are connected at the same time, and a wait for the browser can be cancelled from any page', async () => {
  const connect = (name: string) => card(name).getByRole('button', { name: '连接' }).click();
  await connect('随手清单');
  // Takes the address out of the file although it is not used. Otherwise the last openedPage could
  // return this abandoned sign-in.
  await openedPage();
  await button('已连接').click();
  await button('返回连接器').click();
  await card('随手清单').getByRole('button', { name: '取消' }).click();
  await connect('随手清单');
  await openedPage();
  await page.reload();
  await openMarket();
  await connect('随手清单');
  const consentPage = await openedPage();
  // The first connector is still waiting for its consent page here, so this one can only succeed
  // if connections do not queue behind each other.
  await connect('字数统计');
  await card('字数统计').getByText('已连接').waitFor();
  control.connectors.oauth.consent = 'allow';
  await fetch(consentPage);
  await card('随手清单').getByText('已连接').waitFor();
  await card('字数统计').getByText('已连接').waitFor();
  await pickOnly('随手清单');
  await runTurn(/连接器返回.*周五前交周报/);
});

test('an OAuth connector survives a restart and an expired token, and opens a new session after a lost one', async () => {
  const { oauth, mcp } = control.connectors;
  oauth.consent = 'allow';
  await openComposerMenu();
  await menuItem('云便签').click();
  // fetch follows redirects as a browser does, so the text is that of the page at the end of the
  // sign-in.
  expect(await (await fetch(await openedPage())).text()).toContain('Authorization received');
  await page.getByRole('menuitem', { name: '云便签', exact: true }).waitFor();
  await closeMenus();
  await pickOnly('云便签');
  await restartApp();
  await page.getByTestId('composer-connectors').getByText('云便签').waitFor();

  // Makes the access token that the app holds out of date. The list of grants then shows one
  // sign-in and one refresh, so neither the restart nor the expiry led to a second sign-in.
  oauth.accessGeneration++;
  await runTurn(/连接器返回.*下周二评审/);
  expect(oauth.grants).toEqual(['authorization_code', 'refresh_token']);
  // Empties the server's own list in place, so it no longer knows the app's session. The first
  // call after that reports the 404, and the next one succeeds with exactly one new session.
  mcp.sessions.length = 0;
  await runTurn(/连接器返回.*MCP_HTTP_ERROR 404/);
  await runTurn(/连接器返回.*下周二评审/);
  expect(mcp.sessions).toHaveLength(1);
});

test('a connector that is switched off leaves the composer, and unbinding deletes its secrets and skills', async () => {
  const secrets = join(userRoot(), 'connectors-v2/profiles/notes/secrets.bin');
  const skill = join(resolveDovrinSkillsDir(userRoot()), 'connector-notes-usage');
  // Both paths must exist now, or their absence at the end would prove nothing.
  expect([secrets, skill].filter(existsSync)).toHaveLength(2);
  const openConnected = async () => {
    await openMarket();
    await button('已连接').click();
    // The four are 字数统计, 单位换算, 随手清单 and 云便签, connected by the tests above. A change to what those
    // connect also changes this number.
    await page.getByRole('heading', { name: '已连接 (4)' }).waitFor();
  };
  await openConnected();
  await page.getByRole('switch', { name: '启用 云便签' }).click();
  await page.getByText('「云便签」已禁用').waitFor();
  await audit('connected connectors');
  await startTask(page, '用连接器');
  // The disabled connector was the one chosen in the composer, so the turn now runs without any.
  await page.getByText('请先在输入框里选择一个连接器。').waitFor();

  await openComposerMenu();
  // A click on a disabled entry both enables the connector and puts it back into the composer.
  await menuItem('云便签').getByText('已禁用，点击启用').click();
  await page.getByTestId('composer-connectors').getByText('云便签').waitFor();
  await closeMenus();

  await openConnected();
  await button('云便签').click();
  await button('解绑').click();
  await button('确认解绑').click();
  await page.getByRole('dialog').getByRole('button', { name: '连接', exact: true }).waitFor();
  expect([secrets, skill].filter(existsSync)).toEqual([]);
});

test('the composer hands a missing prerequisite over to the prompt, which can be skipped', async () => {
  // Closes the details dialog that the previous test leaves open.
  await page.keyboard.press('Escape');
  await openComposerMenu();
  await menuItem('ovq').click();
  await page.getByText('「ovq」需要先安装 Command Line Tools，请到连接器页完成安装').waitFor();
  const prompt = page.getByRole('dialog', { name: '安装ovq的前置依赖' });
  // Blanks do not count as a path, so the button must stay disabled.
  await prompt.getByRole('textbox').fill('  ');
  expect(await button('安装').isDisabled()).toBe(true);
  await audit('prerequisite prompt');
  await button('跳过').click();
  const stateOfTool = () => page.evaluate(async () => (await zarn.connectors.list()).find(({ id }) => id === 'ovq'));
  // Skipping still installs the connector. It only stays unready, and so unconnected, until the
  // prerequisite is there.
  await expect.poll(stateOfTool, { timeout: 30_000 }).toMatchObject({ installed: true, prereqReady: false });
  await card('ovq').getByText('未连接').waitFor();
  expect(await prompt.count()).toBe(0);
});

test('a remote icon is loaded without a referrer, and one that fails gives way to a tile', async () => {
  const referrers: unknown[] = [];
  await page.route('https://icons.example/*', (route) => {
    // Recorded before the reply, and also when there is no referrer. The length therefore counts
    // the requests, while the final filter keeps only referrers that were really sent.
    referrers.push(route.request().headers().referer);
    const body = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1"/></svg>';
    return route.request().url().endsWith('good')
      ? route.fulfill({ contentType: 'image/svg+xml', body })
      : route.abort();
  });
  control.gallery.connectorIcons = { units: 'https://icons.example/good', todo: 'https://icons.example/bad' };
  await button('已连接').click();
  await expect.poll(() => referrers.length).toBeGreaterThanOrEqual(2);
  const iconWidth = () =>
    card('单位换算')
      .locator('img')
      .evaluate((image: HTMLImageElement) => image.naturalWidth);
  // The natural width of an image is 0 until it has loaded, so this tells a drawn icon from an
  // empty element.
  await expect.poll(iconWidth).toBeGreaterThan(0);
  await card('随手清单').locator('[data-letter="?"]').waitFor();
  expect(referrers.filter(Boolean)).toEqual([]);
});

test('a card finds a newer version, activates it, and can return to the old one', async () => {
  control.connectors.versions.units = 2;
  // The failed call shows up on the card, and the details then offer the newer version, which is
  // activated only by connecting again.
  control.connectors.mcp.nextFaults = [500];
  await openComposerMenu();
  await menuItem('单位换算').click();
  await closeMenus();
  await runTurn(/连接器返回.*MCP_HTTP_ERROR 500/);
  await openMarket();
  await card('单位换算').getByText('已连接 · 上次调用失败').waitFor();
  await button('单位换算').click();
  const detail = page.getByRole('dialog', { name: '单位换算', exact: true });
  await detail.getByText('新版本 1.1.0 已校验，可重新连接以完成更新').waitFor();
  await audit('connector update');
  await detail.getByRole('button', { name: '连接', exact: true }).click();
  await detail.getByText(/· 1\.1\.0$/).waitFor();
  await detail.getByRole('button', { name: '试一试', exact: true }).waitFor();
  await page.keyboard.press('Escape');
  await button('单位换算').click();
  await detail.getByText('当前已是最新版本').waitFor();
  // The package was fetched once, although the connector was reconnected and its details were
  // opened again.
  expect(control.requests['/connector-packs/units-2.zip']).toBe(1);

  await detail.getByRole('button', { name: '解绑' }).click();
  await button('确认解绑').click();
  await detail.getByRole('button', { name: '改用版本 1.0.0' }).click();
  await detail.getByText(/· 1\.0\.0$/).waitFor();
  await detail.getByRole('button', { name: '连接', exact: true }).click();
  // Unbinding has removed the token, so the return to the old version asks for it again.
  await page.getByLabel('访问令牌').fill(UNITS_TOKEN);
  await page.keyboard.press('Enter');
  await detail.getByText(/已连接.* · 1\.0\.0$/).waitFor();
  await page.keyboard.press('Escape');
});

test('a connector whose sign-in the service rejects asks for a new one', async () => {
  // One rejected call is enough to mark the connector. It stays bound, as the unbind button shows,
  // and needs only a new token.
  control.connectors.mcp.nextFaults = [401];
  await runTurn(/连接器返回.*AUTH_REQUIRED/);
  await openMarket();
  await card('单位换算').getByText('需要重新登录').waitFor();
  await button('已连接').click();
  await button('单位换算').click();
  await page.getByRole('dialog').getByRole('button', { name: '解绑' }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('composer-connectors').getByText('单位换算（需要重新登录）').waitFor();
  await openMarket();
  await card('单位换算').getByRole('button', { name: '重新登录' }).click();
  await page.getByLabel('访问令牌').fill(UNITS_TOKEN);
  await page.keyboard.press('Enter');
  await card('单位换算').getByText('已连接').waitFor();
});

test('no token is in a plain file', () => {
  const files = readdirSync(join(computer.dataDir, DATA_DIR_NAME), { recursive: true, withFileTypes: true });
  const paths = files.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // Covers the token typed in by hand as well as those that begin like the access and refresh
  // tokens of the notes service.
  const secret = new RegExp(`${UNITS_TOKEN}|notes-access-|notes-refresh-`);
  // A file may vanish between the listing and the reading, hence the second check. latin1 maps
  // every byte to one character, so tokens can be found in binary files too.
  const holders = paths.filter((path) => existsSync(path) && secret.test(readFileSync(path, 'latin1')));
  // Shows that the search reached the logs, without which an empty result would mean little.
  expect(paths.some((path) => path.endsWith('.log'))).toBe(true);
  expect(holders).toEqual([]);
});

test('the market shows its last content if the cloud is down or nothing has changed', async () => {
  // Set before the restart, so that the new process can show only what an earlier one has stored.
  control.gallery.fault = 'down';
  await restartApp();
  await openMarket();
  await page.getByText('连接器刷新失败，显示的是上次的内容').waitFor();
  await card('单位换算').getByText('已连接').waitFor();
  control.gallery.fault = 'no-change';
  await button('重试').click();
  await expect.poll(() => page.getByText('连接器刷新失败').count()).toBe(0);
  await card('单位换算').getByText('已连接').waitFor();
});
