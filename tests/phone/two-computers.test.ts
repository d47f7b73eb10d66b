/*
 * Runs two computers and a phone on one account, changes tasks while both computers are off, and
 * checks that all agree again after their start. The second computer, home, needs a machine id of
 * its own, which a small module preloaded into its Node process provides. To compare, tasksIn
 * reads a window and tasksOnPhone the phone's state. Both return the same sorted shape, and
 * expectSameEverywhere polls until the two match for each window.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { PhoneLink } from '../../dev/cloud/phone/page/phone-link.ts';
import type { Interaction } from '../../dev/cloud/topics/topic.ts';
import type { TestComputer } from '../support/application.ts';
import { startCloudTask } from '../support/cloud-tasks.ts';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { ask, headline, signIn, startTask } from '../support/person.ts';
import { openPhone } from '../support/phone.ts';
import { processesOf } from '../support/processes.ts';
import { cloud, UID, WAIT } from './both-devices.ts';

declare const phoneLink: PhoneLink;

/** The id of the computer at home, which would otherwise be that of the machine that runs the tests. */
const HOME_ID = 'home';
/**
 * Source of a module that answers a read of /etc/machine-id with HOME_ID and passes other paths to
 * the real readFile, which is saved beforehand. The sync call is needed because named imports of
 * the built-in module would otherwise keep the old function.
 */
const OWN_ID = `
  import fs from 'node:fs/promises';
  import { syncBuiltinESMExports } from 'node:module';
  const { readFile } = fs;
  fs.readFile = async (path, ...rest) => (path === '/etc/machine-id' ? '${HOME_ID}' : readFile(path, ...rest));
  syncBuiltinESMExports();`;

let home: TestComputer;
let homePage: Page;

async function startHome(): Promise<void> {
  // NODE_OPTIONS is split at spaces, so the source is percent-encoded into a single data URL.
  const NODE_OPTIONS = `--import data:text/javascript,${encodeURIComponent(OWN_ID)}`;
  homePage = await home.start({ NODE_OPTIONS });
}

setUpJourney();
beforeAll(async () => {
  home = computer.createSecond();
  await startHome();
  await signIn(homePage);
});
afterAll(() => home.stop());

interface Task {
  title: string;
  questions: string[];
  hasFullAccess: boolean;
}

/**
 * Windows and phone may list tasks in different orders. Sorting a copy by title makes them
 * comparable.
 */
const inOrder = (tasks: Task[]) => tasks.toSorted((a, b) => (a.title < b.title ? -1 : 1));

/** Opens each task of a window in turn. */
async function tasksIn(window: Page): Promise<Task[]> {
  const tasks: Task[] = [];
  const links = window.getByRole('navigation', { name: '任务' }).getByRole('link');
  // Meanwhile they may change their order or, after a start, their names.
  for (const title of await links.allTextContents()) {
    // The short timeout matters when a title has changed since the list was read: the click then
    // fails soon, and the poll in expectSameEverywhere starts over.
    await window.getByRole('link', { name: title, exact: true }).click({ timeout: 2000 });
    // Until the header shows the title, the page may still hold the questions of the previous
    // task.
    await window.getByTestId('chat-page').locator('header').getByText(title).waitFor({ timeout: 2000 });
    await window.getByTestId('chat-user').first().waitFor();
    const questions = await window.getByTestId('chat-user').allTextContents();
    const permission = window.getByTestId('composer-permission').filter({ hasText: '完全访问' });
    // The replacement strips the leading 你： and a trailing time, so '你：上班的任务今天 9:05' becomes
    // '上班的任务'.
    tasks.push({
      title,
      questions: questions.map((text) => text.replace(/^你：|[今昨]天 [\d:]+$/g, '')),
      hasFullAccess: (await permission.count()) > 0,
    });
  }
  return inOrder(tasks);
}

/** What the phone shows of the cloud's tasks and those of one computer. */
async function tasksOnPhone(phone: Page, isAtHome: boolean): Promise<Task[]> {
  const topics = await phone.evaluate(async () => {
    const { topics: rows } = phoneLink.getState();
    // The turns are loaded one topic after another, and the state is read again only when all are
    // there.
    for (const { conv_id } of rows) await phoneLink.loadTurns(conv_id);
    return rows.map((row) => ({ ...row, turns: phoneLink.getState().turns[row.conv_id] as Interaction[] }));
  });
  // Cloud tasks belong to both views. For the rest, with isAtHome false, a type that starts with
  // 'home' gives true === false and is left out, and another computer's stays.
  const own = topics.filter((row) => row.sandboxtype === 'cloud' || row.sandboxtype.startsWith(HOME_ID) === isAtHome);
  return inOrder(
    own.map(({ title, turns, permission_mode }) => ({
      title,
      questions: turns.map(({ query }) => query.content),
      hasFullAccess: permission_mode === 'full_access',
    })),
  );
}

async function expectSameEverywhere(phone: Page): Promise<void> {
  for (const window of [page, homePage]) {
    const differences = async () => {
      const [shown, onPhone] = [await tasksIn(window), await tasksOnPhone(phone, window === homePage)];
      // Comparing as JSON depends on the order of the keys, so both functions must build title,
      // questions and hasFullAccess in the same order. On a difference both lists are returned, so
      // that the failure shows them.
      return JSON.stringify(shown) === JSON.stringify(onPhone) ? undefined : { shown, onPhone };
    };
    await expect.poll(differences, { ...WAIT, interval: 500 }).toBeUndefined();
  }
}

const answered = (window: Page) => headline(window).filter({ hasText: '已完成' }).waitFor();

/** Kills the application at home with all that it has started. */
async function killHome(): Promise<void> {
  // SIGKILL gives the processes no chance to save or report anything, unlike the closed window of
  // the other computer.
  for (const { pid } of processesOf(home.dataDir)) process.kill(pid, 'SIGKILL');
  await home.stop();
}

// The separate id relies on /etc/machine-id, hence the limit to Linux.
test.runIf(process.platform === 'linux')('two computers and a phone agree again after each was off', async () => {
  const phone = await openPhone();
  await startTask(page, '上班的任务');
  await answered(page);
  await page.getByTestId('composer-permission').click();
  await page.getByRole('menuitem', { name: '完全访问' }).click();
  await page.getByRole('button', { name: '允许', exact: true }).click();
  await startCloudTask(page, '云端的任务');
  await answered(page);
  for (const name of ['不要的任务', '家里的任务']) {
    await startTask(homePage, name);
    await answered(homePage);
  }
  // Goes into the task started last, 家里的任务, and gives it the second turn that is deleted later.
  await ask(homePage, '不要的一问');
  await answered(homePage);
  await expectSameEverywhere(phone);

  await computer.closeWindow(page);
  await killHome();
  await phone.evaluate(async () => {
    const idOf = (name: string) => phoneLink.getState().topics.find(({ title }) => title === name)!.conv_id;
    const change = (event: string, name: string, data = {}) =>
      phoneLink.request(event, { conv_id: idOf(name), ...data });
    // The mode is changed before the title, because idOf looks the topic up by the title that the
    // next request replaces.
    await change('TopicPropertyUpdate', '上班的任务', { permission_mode: 'auto_approve' });
    await change('UpdateTopicTitle', '上班的任务', { title: '手机改的名' });
    await change('DeleteTopic', '不要的任务');
    phoneLink.prompt({ conv_id: idOf('云端的任务'), sandboxtype: 'cloud' }, '手机上的追问');
  });
  const atHome = cloud()
    .topics.list(UID)
    .find(({ title }) => title === '家里的任务')!;
  cloud().topics.deleteTurn(UID, atHome.conv_id, atHome.interactions[1]!.sync_interaction_id);
  await Promise.all([startApp(), startHome()]);
  await expectSameEverywhere(phone);
  // Agreement alone would also hold if all sides had lost the changes, so the expected result is
  // spelled out: the follow-up is there, the new name, and no full access.
  const inCloud = { title: '云端的任务', questions: ['云端的任务', '手机上的追问'], hasFullAccess: false };
  const atWork = { title: '手机改的名', questions: ['上班的任务'], hasFullAccess: false };
  expect(await tasksOnPhone(phone, false)).toEqual(inOrder([inCloud, atWork]));
});
