import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { AwaitedTurns } from './awaited-turns.ts';

async function makeFile(name: string, content: string) {
  const dir = await mkdtemp(join(tmpdir(), 'awaited-turns-'));
  onTestFinished(() => rm(dir, { recursive: true, maxRetries: 5 }));
  const path = join(dir, name);
  await writeFile(path, content);
  return { dir, path };
}

test('a turn is known as unfinished to the next run, even after a kill, and a damaged file is kept aside', async () => {
  const { dir } = await makeFile('phone-turns.json', '{"pending": [');
  const killed = await AwaitedTurns.open(dir, console);
  killed.noteStart('1700000000000', 'task');
  await expect.poll(() => readdir(dir)).toContain('phone-turns.json');
  const unfinished = async () => (await AwaitedTurns.open(dir, console)).listUnfinished();
  await expect.poll(unfinished).toEqual([{ sessionId: '1700000000000', taskId: 'task' }]);
  killed.noteEnd('task_hitl_1');
  await expect.poll(unfinished).toEqual([]);
  expect(await readdir(dir)).toEqual(['phone-turns.json', expect.stringContaining('.damaged-')]);
});

test.each([
  ['alone', {}],
  ['with the texts of all conversations', { conversations: [{ id: 'c' }], messages: { c: [{ text: '旧的' }] } }],
])('the turns that an earlier version kept %s are taken over once', async (_, texts) => {
  const stored = JSON.stringify({ ...texts, pending: { 'c::t': '' }, undelivered: { u: {} } }, null, 2);
  const { dir, path } = await makeFile('mobile-chat.json', stored);
  const turns = await AwaitedTurns.open(dir, console);
  expect([turns.listUnfinished(), turns.listUndelivered()]).toEqual([[{ sessionId: 'c', taskId: 't' }], [['u', {}]]]);
  turns.noteEnd('t');
  turns.keepUndelivered('u');
  await turns.close();
  const next = await AwaitedTurns.open(dir, console);
  expect([next.listUnfinished(), next.listUndelivered()]).toEqual([[], []]);
  expect(await readFile(path, 'utf8')).toBe(stored);
});
