import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { computer, control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { signIn } from '../support/person.ts';

declare const zarn: ZarnApi;

const [FIRST, OTHER] = ACCOUNTS;
const topics = () => computer.development.cloud.topics;

setUpJourney({
  async prepare() {
    topics().addTurn(FIRST.uid, { conv_id: 'of-first', title: '甲的话题' }, '甲的问题', '甲的回答');
    topics().addTurn(OTHER.uid, { conv_id: 'of-other', title: '乙的话题' }, '乙的问题', '乙的回答');
  },
});

const link = (name: string) => page.getByRole('link', { name });
const titles = () =>
  page.evaluate(async () => (await zarn.chat.listConversations()).conversations.map((row) => row.title));
const requests = (event: string) => control.reports.received.filter((frame) => frame.event === event).length;
const logged = async (text: string) => (await computer.log()).split(text).length - 1;

/** Holds back the responses to an event until the returned function is called. */
function holdBack(event: string): () => void {
  let release = () => {};
  control.reports.delays[event] = new Promise((resolve) => (release = resolve));
  return release;
}

async function switchUser(account: 'first' | 'other'): Promise<void> {
  await page.evaluate(() => zarn.auth.logout());
  await signIn(page, account);
}

test("a topic list that arrives after a user switch doesn't touch the next user's tasks", async () => {
  await link('甲的话题').waitFor();
  const release = holdBack('QueryTopics');
  const isOfCloud = (data: unknown) => (data as { sandboxtype?: string }).sandboxtype === 'cloud';
  const lists = () =>
    control.reports.received.filter(({ event, data }) => event === 'QueryTopics' && isOfCloud(data)).length;
  const before = lists();
  await restartApp();
  await expect.poll(lists, { timeout: 20_000 }).toBeGreaterThan(before);
  control.reports.delays = {};
  await switchUser('other');
  await link('乙的话题').waitFor();
  await expect.poll(() => logged('启动预拉失败'), { timeout: 20_000 }).toBeGreaterThan(0);
  release();
  expect(await titles()).toEqual(['乙的话题']);
});

test('a running turn and a history load end with their user', async () => {
  await startCloudTask(page, '云端迟到');
  await page.getByText('等你停止之后').waitFor();
  const release = holdBack('QueryConversations');
  const before = requests('QueryConversations');
  await link('乙的话题').click();
  await expect.poll(() => requests('QueryConversations')).toBeGreaterThan(before);
  await page.getByTestId('chat-history-sync').or(page.getByTestId('chat-loading')).first().waitFor();
  control.reports.delays = {};
  await switchUser('first');
  release();
  await link('甲的话题').click();
  await page.getByTestId('chat-answer').getByText('甲的回答').waitFor();
  expect(await titles()).toEqual(['甲的话题']);
  expect(await page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
  expect(
    topics()
      .list(FIRST.uid)
      .map((topic) => topic.conv_id),
  ).toEqual(['of-first']);

  await switchUser('other');
  await link('乙的话题').click();
  await page.getByTestId('chat-answer').getByText('乙的回答').waitFor();
});

test('an error in reply to the topic query loses no task', async () => {
  const known = await titles();
  const failures = await logged('启动预拉失败');
  control.reports.faults.QueryTopics = 'error';
  await restartApp();
  await expect.poll(() => logged('启动预拉失败'), { timeout: 20_000 }).toBeGreaterThan(failures);
  expect(await titles()).toEqual(known);
});
