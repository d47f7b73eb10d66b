/*
 * Signs in as two users in turn against the same peers and compares the task lists that the page
 * gets. The account peer answers for whoever is in `account.user`, and the topics are one shared
 * map, so the test swaps both by hand between logout and the next sign-in.
 */
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { page, restartApp } from '../support/journey.ts';
import { headline, signIn } from '../support/person.ts';
import { peers, setUpCloudPeers } from './cloud-journey.ts';

/**
 * Exists in the page, so it can be used only in callbacks passed to `page.evaluate`.
 */
declare const zarn: ZarnApi;

setUpCloudPeers();

const ended = () => headline(page).filter({ hasText: '已完成' }).waitFor();
const tasks = () =>
  page.evaluate(async () => (await zarn.chat.listConversations()).conversations.map((each) => each.title));

test('the user stays signed in after a restart, and each user has their own cloud tasks', async () => {
  await startCloudTask(page, '第一个用户');
  await ended();
  expect(peers.account.counts.refreshed).toBeGreaterThan(0);
  await restartApp();
  await page.getByText('林晓').first().waitFor();
  await startCloudTask(page, '重启以后');
  await ended();

  const own = await tasks();
  // Copies the entries, since the map itself is cleared for the second user and refilled from this
  // copy for the first.
  const topics = [...peers.topics.all];
  await page.evaluate(() => zarn.auth.logout());
  peers.account.user = ACCOUNTS[1];
  peers.topics.all.clear();
  await signIn(page);
  await page.getByText('周宁').first().waitFor();
  expect(await tasks()).toEqual([]);
  await startCloudTask(page, '第二个用户');
  await ended();

  await page.evaluate(() => zarn.auth.logout());
  peers.account.user = ACCOUNTS[0];
  peers.topics.all.clear();
  for (const [id, topic] of topics) peers.topics.all.set(id, topic);
  await signIn(page);
  await expect.poll(tasks).toEqual(own);
});
