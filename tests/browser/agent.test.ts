/*
 * Runs the agent in the full application and watches what the user sees, then calls the browser's
 * tool server directly. The tests build on each other and must run in this order: the first starts
 * a task and creates `client` for its conversation, and later ones use that client and expect that
 * conversation on screen. A second conversation serves to check isolation and tabs off screen. The
 * last test kills the browser, so nothing that needs the earlier tabs can follow it.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { audit } from '../support/audit.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { conversationOnScreen, skillEnvironment } from '../tools/skill-client.ts';
import { BrowserClient, browserPane, countFrames } from './browser-client.ts';

let env: Record<string, string>;
/**
 * Set by the first test, so the later ones that use it cannot run alone.
 */
let client: BrowserClient;
let otherConversation: string;

const web = (name: string) => computer.development.cloud.web + name;
/**
 * Opens a conversation through the first link whose address ends with its encoded id.
 */
const openTask = (id: string) =>
  page
    .locator(`a[href$="${encodeURIComponent(id)}"]`)
    .first()
    .click();

setUpJourney();
beforeAll(async () => {
  env = await skillEnvironment();
  // Read before any task starts, so it differs from the conversation that the first test brings on
  // screen.
  otherConversation = conversationOnScreen();
}, 120_000);

test('the agent fills in a form while the user watches', async () => {
  await startTask(page, `网页报名 ${web('form')}`);
  await approve(page, '会话内记住');
  await page.getByRole('tab', { name: '活动报名' }).waitFor();
  await browserPane(page).getByText('助手正在操作这个页面').waitFor();
  await page.getByText('网页显示：报名成功：林晓，上海，已同意').waitFor({ timeout: 60_000 });
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await page.getByRole('tab', { name: '报名结果' }).waitFor();
  // Belongs to the conversation of the task just finished, so it sees the tab that the agent used.
  client = new BrowserClient(env, conversationOnScreen());
  await audit('browser tab');
});

test("another conversation can neither see nor use this one's tab", async () => {
  const [{ tabId }] = (await client.call('tabs')).tabs as [{ tabId: string; url: string }];
  const other = new BrowserClient(env, otherConversation);
  expect((await other.call('tabs')).tabs).toEqual([]);
  // The id is real and taken from the owner, so the refusal rests on the conversation and not on
  // an unknown tab.
  expect(await other.call('snapshot', { tabId })).toMatchObject({ status: 403, error: { code: 'WRONG_CONVERSATION' } });
});

test('tabs off screen keep running, send no frames, and keep their forms', async () => {
  const home = conversationOnScreen();
  // Installed before the tabs open, so that frames decoded for them would be counted too.
  const frames = await countFrames(page);
  const other = new BrowserClient(env, otherConversation);
  const [clock, form] = await Promise.all([other.open(web('clock')), other.open(web('form'))]);
  await form.act('type', { ref: (await form.find('#name')).ref, text: '后台填写' });
  const before = await frames();
  const ticks = Number(await clock.text('#ticks'));
  // The clock has to advance by more than ten ticks, which shows that the page's timers run while
  // it is out of sight.
  await expect.poll(async () => Number(await clock.text('#ticks'))).toBeGreaterThan(ticks + 10);
  expect(await frames()).toBe(before);
  // A PNG signature encoded as base64 begins with these characters, so a picture can be taken
  // although no frames reach the window.
  expect((await clock.call('screenshot')).image.base64).toMatch(/^iVBOR/);
  expect(await page.getByRole('tab').count()).toBe(1);

  await openTask(otherConversation);
  await page.getByRole('button', { name: '展开工作区' }).click();
  await page.getByRole('tab', { name: '活动报名' }).click();
  await expect.poll(frames).toBeGreaterThan(before);
  expect(await form.find('#name')).toMatchObject({ value: '后台填写' });
  // The following tests look for tabs and dialogs in the first conversation, so it has to be back
  // on screen.
  await openTask(home);
});

test('actions change controls, and refuse what they cannot do', async () => {
  const tab = await client.open(web('form'));
  expect(JSON.stringify(await tab.elements())).not.toContain('markup-secret');
  // The city is not among the options. The action fails and the earlier choice stays, as the next
  // check shows.
  expect(await tab.act('select', { ref: (await tab.find('#city')).ref, value: '火星' })).toMatchObject({ status: 502 });
  expect(await tab.find('#city')).toMatchObject({ value: '北京' });

  const { ref, rect } = await tab.find('#name');
  expect((await tab.call('element-info', { x: rect.x + 5, y: rect.y + 5 })).element).toMatchObject({ tag: 'input' });
  const long = '旧'.repeat(60);
  // Without `append`, typing replaces the value. With it, the text goes to the end, also behind 60
  // characters.
  await tab.act('type', { ref, text: long });
  await tab.act('type', { ref, text: '的', append: true });
  expect(await tab.find('#name')).toMatchObject({ value: `${long}的` });
  await tab.act('type', { ref, text: '林' });
  await tab.act('type', { ref, text: '晓', append: true });
  // Key presses go to the focused field: the two typed characters and this key give the name with
  // an "a" that the page reports after Enter.
  await tab.act('press', { key: 'a' });
  await tab.act('press', { key: 'Enter' });
  expect(await tab.call('wait', { text: '报名成功：林晓a' })).toMatchObject({ status: 200 });
  expect(await tab.act('click', { ref })).toMatchObject({ status: 409, error: { code: 'STALE_REF' } });
  // A negative timeout counts as zero, as the message shows.
  expect(await tab.call('wait', { text: '没有', timeoutMs: -5 })).toMatchObject({
    error: { message: '等待超时（0ms）' },
  });

  const { generation } = await tab.call('state');
  // A navigation raises the generation by exactly one, so a caller can tell that the page was
  // replaced.
  expect(await tab.call('navigate', { url: web('landmarks') })).toMatchObject({ generation: generation + 1 });
  const names = (await tab.elements()).map(({ role, name }) => `${role} ${name}`);
  expect(names).toEqual(
    expect.arrayContaining(['link 报名', 'textbox 搜索', 'button ★ 收藏', 'tab 详情', 'textbox 留言']),
  );
  expect(names).not.toContain('button 隐藏的按钮');
  expect((await tab.call('navigate', { url: 'http://127.0.0.1:9/' })).error?.message).toContain('导航失败');
  // An address with a file scheme is rejected as a bad request, unlike the web address above,
  // which is tried and fails to load.
  expect(await tab.call('navigate', { url: 'file:///etc/passwd' })).toMatchObject({ status: 400 });
});

test('the agent gives up on a hung page', async () => {
  await ask(page, `网页报名 ${web('hang')}`);
  await page.getByText(/没能完成报名：.*命令超时/).waitFor({ timeout: 60_000 });
});

test('a hung page and endless alerts end in errors, and the tabs can move on', async () => {
  // Pages of one site and conversation may share a process, so each gets a conversation of its own.
  const tabs = await Promise.all([
    new BrowserClient(env, otherConversation).open(web('hang')),
    client.open(web('alerts')),
  ]);
  // Closing the first alert makes the page open another, so this tab stays blocked by a dialog.
  await browserPane(page).getByRole('alertdialog').getByRole('button', { name: '确定' }).click();
  await browserPane(page).getByText('又一个弹窗').waitFor();
  await audit('dialog of a page');
  await Promise.all(
    tabs.map(async (tab) => {
      // Both commands are sent at once, so a blocked tab has to answer each of them and not just
      // the first. The hung page may time out while the other reports its dialog.
      const replies = await Promise.all([tab.call('snapshot'), tab.act('click', { x: 5, y: 5 })]);
      for (const { error } of replies) expect(error?.message).toMatch(/命令超时（10000ms）|弹窗/);
      expect(await tab.call('navigate', { url: web('form') })).toMatchObject({ status: 200 });
      await tab.find('#name');
    }),
  );
});

test.runIf(process.platform === 'linux')(
  'a crashed browser fails the waiting command and can be restarted',
  async () => {
    const tab = await client.open(web('form'));
    // Not awaited yet, so the command is still pending when the processes are killed.
    const waiting = tab.call('wait', { text: '不会出现', timeoutMs: 60_000 });
    // Chromium starts its child processes with a `--type=` argument; the main process has none.
    // Killing that one takes down the browser as a whole.
    const isMain = ({ command }: { command: string }) =>
      /embedded-browser/.test(command) && !command.includes('--type=');
    for (const { pid } of processesOf(computer.dir).filter(isMain)) process.kill(pid, 'SIGKILL');
    expect([404, 502]).toContain((await waiting).status);
    await browserPane(page).getByRole('button', { name: '重新加载' }).click();
    // `find` throws until the page has loaded again, so it is repeated for up to 20 seconds.
    await vi.waitFor(() => tab.find('#name'), { timeout: 20_000, interval: 300 });
  },
);
