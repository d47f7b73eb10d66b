import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { AwaitedTurns } from './awaited-turns.ts';

async function makeFile(content: string) {
  const dir = await mkdtemp(join(tmpdir(), 'awaited-turns-'));
  onTestFinished(() => rm(dir, { recursive: true, maxRetries: 5 }));
  const path = join(dir, 'mobile-chat.json');
  await writeFile(path, content);
  return { dir, path };
}

test('a turn is known as unfinished to the next run, even after a kill, and a damaged file is kept aside', async () => {
  const { dir } = await makeFile('{"pending": [');
  const killed = await AwaitedTurns.open(dir, console);
  killed.noteStart('1700000000000', 'task');
  const unfinished = async () => (await AwaitedTurns.open(dir, console)).listUnfinished();
  await expect.poll(unfinished).toEqual([{ sessionId: '1700000000000', taskId: 'task' }]);
  killed.noteEnd('task_hitl_1');
  await expect.poll(unfinished).toEqual([]);
  expect(await readdir(dir)).toEqual(['mobile-chat.json', expect.stringContaining('.damaged-')]);
});

test('the conversations that an earlier version kept are removed, but not the turns that are still awaited', async () => {
  const texts = { conversations: [{ id: 'c', title: '秘密' }], messages: { c: [{ text: '秘密' }] } };
  const { dir, path } = await makeFile(
    JSON.stringify({ ...texts, pending: { 'c::t': '秘密' }, undelivered: { u: {} } }),
  );
  const turns = await AwaitedTurns.open(dir, console);
  await turns.close();
  expect(await readFile(path, 'utf8')).not.toContain('秘密');
  const next = await AwaitedTurns.open(dir, console);
  expect([next.listUnfinished(), next.listUndelivered()]).toEqual([[{ sessionId: 'c', taskId: 't' }], [['u', {}]]]);
});
