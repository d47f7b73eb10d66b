import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { decodeChat } from './chat-file.ts';
import { MobileChatStore } from './chat-store.ts';

async function setUp(stored?: object) {
  const dir = await mkdtemp(join(tmpdir(), 'mobile-chat-'));
  onTestFinished(() => rm(dir, { recursive: true, maxRetries: 5 }));
  const path = join(dir, 'mobile-chat.json');
  if (stored) await writeFile(path, JSON.stringify(stored, null, 2));
  const open = () => {
    const store = new MobileChatStore(dir, console);
    onTestFinished(() => store.close());
    return store;
  };
  const textsOf = async (id: string) => (await open().getMessages(id)).map(({ text }) => text);
  /** Everything in the folder. */
  const onDisk = async () =>
    (await Promise.all((await readdir(dir)).map((name) => readFile(join(dir, name), 'utf8')))).join('\n');
  return { dir, path, open, textsOf, onDisk };
}

test('questions and answers are written to the file as they are complete', async () => {
  const { path, open } = await setUp();
  const store = open();
  store.recordQuery('a', ` ${'问'.repeat(50)} `);
  store.recordResponse('b', 'early', ' 先到的答复 ', false, true);
  store.recordQuery('b', '另一个\n话题');
  store.recordQuery('a', '   ');
  for (const piece of ['前', '半', '后半 ']) store.recordResponse('a', 't', piece, true, piece === '后半 ');
  store.recordResponse('a', 'replaced', '草稿', true, false);
  store.recordResponse('a', 'replaced', '定稿', false, true);
  store.recordResponse('a', 'blank', '  ', true, true);
  expect((await store.list()).map(({ id }) => id)).toEqual(['a', 'b']);
  const read = async () => {
    const content = await readFile(path, 'utf8').catch(() => '{}');
    const chat = JSON.parse(content) as object;
    expect(content).toBe(JSON.stringify(chat, null, 2));
    return chat;
  };
  const message = (role: string, text: string) => expect.objectContaining({ role, text });
  await expect.poll(read).toMatchObject({
    conversations: [
      { id: 'a', title: '问'.repeat(40) },
      { id: 'b', title: '另一个\n话题' },
    ],
    messages: {
      a: [message('user', '问'.repeat(50)), message('assistant', '前半后半'), message('assistant', '定稿')],
      b: [message('assistant', '先到的答复'), message('user', '另一个\n话题')],
    },
    pending: {},
  });
});

test('an answer is ended by a frame without a text, or under the id of an answered card, also by the next run', async () => {
  const { open, onDisk, textsOf } = await setUp();
  const killed = open();
  killed.recordResponse('c', 't', '前', true, false);
  killed.recordResponse('c', 't_hitl_1', '后半', true, false);
  killed.recordQuery('d', '另一个问题');
  await expect.poll(onDisk).toContain('后半');
  killed.recordResponse('c', 't', '半', true, false);
  await killed.close();
  const next = open();
  next.endTurn('t_hitl_1');
  await next.close();
  expect(await textsOf('c')).toEqual(['前半', '后半']);
});

const messageOf = (sessionId: string, text: string, index = 0) => {
  const role = index % 2 ? 'assistant' : 'user';
  return { id: `mobile-${sessionId}-${index}`, sessionId, role, text, createdAt: index };
};

test('a message in a large record writes only a small file, and the record itself once enough have come', async () => {
  const messages = { c: Array.from({ length: 2000 }, (_, index) => messageOf('c', '旧'.repeat(300), index)) };
  const { path, open, textsOf } = await setUp({ conversations: [], messages, pending: { 'c::t': '没有答完' } });
  const before = await readFile(path, 'utf8');
  const store = open();
  store.recordQuery('c', '新问题');
  await store.close();
  expect(await readFile(path, 'utf8')).toBe(before);
  expect((await textsOf('c')).slice(-3)).toEqual(['旧'.repeat(300), '没有答完', '新问题']);

  const next = open();
  next.recordQuery('c', '长'.repeat(10_000));
  await expect.poll(() => readFile(path, 'utf8')).toContain('长长');
  await next.close();
  expect((await textsOf('c')).length).toBe(2003);
});

test('a file is read in pieces whatever its ids and texts are', async () => {
  const { path, open } = await setUp();
  const ids = ['1700000000000', '42', '__proto__', '"quoted": [', 'a\n      },\n'];
  const lists = ids.map((id) => {
    const texts = Array.from({ length: 300 }, (_, index) => `${index}\n    ],\n      },\n"${'文'.repeat(500)}`);
    return [id, texts.map((text, index) => messageOf(id, text, index))] as const;
  });
  const stored = { conversations: [], messages: Object.fromEntries([...lists, ['empty', []]]), pending: {} };
  await writeFile(path, JSON.stringify(stored, null, 2));
  const store = open();
  store.recordQuery('42', '长'.repeat(30_000));
  await expect.poll(() => readFile(path, 'utf8')).toContain('长长');
  const written = await readFile(path);
  expect(await decodeChat(written)).toEqual(JSON.parse(written.toString()));
  for (const [id, list] of lists) expect((await store.getMessages(id)).slice(0, list.length)).toEqual(list);
});

test('what is deleted is in no file any more, and late answers to it are not recorded', async () => {
  const { open, onDisk, textsOf } = await setUp({
    conversations: [{ id: 'c', title: '旧的秘密', createdAt: 1, updatedAt: 1 }],
    messages: {
      c: [messageOf('c', '旧的秘密'), messageOf('c', '旧的秘密答复', 1), messageOf('c', '留下的', 2)],
      other: [messageOf('other', '留下的')],
    },
    pending: {},
  });
  const store = open();
  store.recordQuery('c', '新的秘密', 'sync');
  store.recordResponse('c', 't', '新的秘密答复', false, true);
  await store.forgetTurns('c', { deletedInteractionIds: ['sync'], deletedQueryTexts: ['旧的秘密'] });
  await expect.poll(onDisk).not.toContain('秘密');
  expect(await store.list()).toMatchObject([{ id: 'c', title: '留下的' }, { id: 'other' }]);

  store.recordResponse('c', 'running', '秘密', true, false);
  store.forget('c');
  store.recordResponse('c', 'running', '秘密', true, true);
  await store.close();
  expect(await onDisk()).not.toContain('秘密');
  expect([await textsOf('c'), await textsOf('other')]).toEqual([[], ['留下的']]);
});
