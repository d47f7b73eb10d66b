/*
 * Lets a phone page and the desktop window work on the same account and checks topics that the
 * phone has opened: one whose first message is refused, several with the same opening words, and
 * the stored record of their conversations. The whole group repeats for each dialect, whose env
 * goes into the journey before the phone channel is awaited. Results are read from the visible
 * pages, from the zarn bridge inside the desktop page and from the raw files in the data
 * directory. Deletions and renames take time to get there, so their effects are polled.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll, describe, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { DIALECTS } from '../support/dialects.ts';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { askOnPhone, openPhone } from '../support/phone.ts';
import {
  cloud,
  desktopSays,
  phoneButton,
  phoneSays,
  questions,
  taskRow,
  UID,
  WAIT,
  waitForChannel,
} from './both-devices.ts';

declare const zarn: ZarnApi;

/** The agent creates the session of such a topic late. */
const LATE = '迟建会话';

/**
 * Returns once the phone shows the question, so that a caller can rename or delete the topic right
 * away, without waiting for an answer.
 */
async function begin(phone: Page, text: string): Promise<void> {
  await phoneButton(phone, '新建电脑话题').click();
  await askOnPhone(phone, text);
  await phone.getByRole('article', { name: '提问' }).getByText(text).waitFor();
}

async function rename(phone: Page, name: string): Promise<void> {
  await phoneButton(phone, '重命名').click();
  await phone.getByRole('textbox', { name: '话题名称' }).fill(name);
  await phoneButton(phone, '保存').click();
}

/**
 * Sorting makes the comparison independent of the list's order. Duplicates are kept, so a topic
 * that turned into two tasks would show.
 */
const titles = async () => {
  const { conversations } = await page.evaluate(() => zarn.chat.listConversations());
  return conversations.map(({ title }) => title).sort();
};

interface Recorded {
  role: string;
  text: string;
}

/** Returns the user's files that contain the text. */
async function filesWith(text: string): Promise<string[]> {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const entries = await readdir(users, { recursive: true, withFileTypes: true });
  const paths = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
  // A file may vanish between the listing and the read, for instance during a deletion. It then
  // counts as empty instead of failing the whole search.
  const contents = await Promise.all(paths.map((path) => readFile(path).catch(() => Buffer.alloc(0))));
  return paths.filter((_, index) => contents[index]!.includes(text));
}

describe.each(DIALECTS)('dialect: $dialect', ({ env }) => {
  setUpJourney({ prepare: async () => env });
  beforeAll(() => waitForChannel());

  test('a topic whose first message the agent refused is one task, which is deleted everywhere', async () => {
    const phone = await openPhone();
    await begin(phone, '拒收 这件事');
    await phoneSays(phone, '助手拒绝了这次请求');
    await askOnPhone(phone, '再试一次');
    await taskRow('拒收 这件事').click();
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    expect((await questions()).at(-1)).toBe('再试一次');
    // The retry must not open a task of its own: the only title is still that of the refused
    // message.
    expect(await titles()).toEqual(['拒收 这件事']);
    // Shows that the search does find stored text, without which the empty results below would
    // prove nothing.
    expect(await filesWith('再试一次')).not.toEqual([]);

    await phoneButton(phone, '删除').click();
    await taskRow('拒收 这件事').waitFor({ state: 'detached' });
    await expect.poll(() => filesWith('再试一次'), WAIT).toEqual([]);
    await expect.poll(() => filesWith('拒收 这件事'), WAIT).toEqual([]);
  });

  test('of topics that begin with the same words, each is renamed and deleted by itself, even at once', async () => {
    const phone = await openPhone();
    const names = ['先删掉', '改的名', '另一个名'];
    for (const name of names) {
      await begin(phone, `${LATE}：总结一下`);
      // This doesn't wait for an answer, so the deletion can overtake the session, which is
      // created late.
      if (name === '先删掉') await phoneButton(phone, '删除').click();
      else {
        await rename(phone, name);
        await phoneButton(phone, '返回').click();
      }
    }
    // The first name only marks the topic to delete and never becomes a title, so slice(1) leaves
    // the two renamed ones.
    await expect.poll(titles, WAIT).toEqual(names.slice(1).sort());
    await phone.getByRole('button', { name: '另一个名' }).click();
    await phoneSays(phone, '已完成');
    await phoneButton(phone, '删除').click();
    await expect.poll(titles, WAIT).toEqual(['改的名']);
    expect(await page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
  });

  test("the record of the phone's conversations has the answers, but no deleted turn", async () => {
    const phone = await openPhone();
    await begin(phone, '留下的一问');
    await taskRow('留下的一问').click();
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    await askOnPhone(phone, '删掉的一问');
    // The first turn has already put 已完成 on both screens, so the new question has to be there
    // before that text is awaited again.
    await expect.poll(questions, WAIT).toEqual(['留下的一问', '删掉的一问']);
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    // The record is found by its indented JSON: the search needs the space after the colon.
    const [file] = await filesWith('"conversations": [');
    const recorded = async () => {
      const { messages } = JSON.parse(await readFile(file!, 'utf8')) as { messages: Record<string, Recorded[]> };
      // The conversation is recognised by its opening question. Until it has been written, the
      // empty list keeps the poll going.
      const list = Object.values(messages).find(([opening]) => opening?.text === '留下的一问') ?? [];
      // Questions are compared by text, answers only by role, as in 留下的一问, assistant.
      return list.map(({ role, text }) => (role === 'user' ? text : role));
    };
    await expect.poll(recorded).toEqual(['留下的一问', 'assistant', '删掉的一问', 'assistant']);
    const { topics } = cloud();
    const topic = topics.list(UID).find(({ title }) => title === '留下的一问')!;
    // Index 1 is the second turn, so its question and its answer must both leave the record.
    topics.deleteTurn(UID, topic.conv_id, topic.interactions[1]!.sync_interaction_id);
    await expect.poll(recorded, WAIT).toEqual(['留下的一问', 'assistant']);
  });
});
