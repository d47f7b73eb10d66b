/*
 * Checks that the phone chat record survives damage, restarts and a missing close, using real
 * files in a temporary directory. Opening a second store on the same directory plays the part of
 * the next run.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MobileChatStore } from './chat-store.ts';

test('a damaged file is kept aside, and an answer in progress survives a restart', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'mobile-chat-'));
  onTestFinished(() => rm(dir, { recursive: true }));
  await writeFile(join(dir, 'mobile-chat.json'), '{"conversations": [');
  const first = await MobileChatStore.open(dir, console);
  // `__proto__` as an id shows that keys from outside don't touch an object's prototype on the way
  // to the file and back.
  first.recordQuery('__proto__', ` ${'问'.repeat(50)} `);
  first.recordResponse('__proto__', 't', '前半', true, false);
  first.recordQuery('b', '另一个\n话题');
  await first.close();

  const second = await MobileChatStore.open(dir, console);
  second.recordResponse('__proto__', 't', '后半 ', true, true);
  await second.close();
  // The final answer made the first conversation the latest, so it leads. Its title is cut to 40
  // of the 50 characters.
  expect(second.list().map(({ title }) => title)).toEqual(['问'.repeat(40), '另一个\n话题']);
  expect(second.getMessages('__proto__').map(({ text }) => text)).toEqual(['问'.repeat(50), '前半后半']);
  expect(await readdir(dir)).toEqual(['mobile-chat.json', expect.stringContaining('.damaged-')]);
});

test('a turn is known as unfinished to the next run, even after a kill', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'mobile-chat-'));
  onTestFinished(() => rm(dir, { recursive: true, maxRetries: 5 }));
  const killed = await MobileChatStore.open(dir, console);
  killed.recordResponse('1700000000000', 'task', '', true, false);
  // Opens a fresh store at each poll, because `killed` is never closed and its saves arrive some
  // time later.
  const unfinished = async () => (await MobileChatStore.open(dir, console)).listUnfinished();
  await expect.poll(unfinished).toEqual([{ sessionId: '1700000000000', taskId: 'task' }]);
  killed.recordResponse('1700000000000', 'task', '', true, true);
  await expect.poll(unfinished).toEqual([]);
});
