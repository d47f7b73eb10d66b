import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { FileDescription } from '#core/account';
import type { ChatMessage, FileBlock } from '#shared/chat/chat';
import { FileModerator } from './file-moderator.ts';

const TURN = { conversationId: 'c1', runId: 'r1' };
const silent = () => undefined;

let folder: string;
let path: string;
let checked: FileDescription[];
let uploaded: string[];
let rejected: string[];
let canUpload: boolean;
let decide: () => 'accept' | 'reject' | Promise<'accept' | 'reject'>;
let session: AbortController;
let files: FileModerator;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'file-moderator-'));
  path = join(folder, '报告.md');
  await writeFile(path, '一');
  [checked, uploaded, rejected, canUpload, session] = [[], [], [], true, new AbortController()];
  decide = () => 'accept';
  files = new FileModerator({
    log: { info: silent, warn: silent, error: silent, writeAudit: silent },
    signal: session.signal,
    safety: {
      checkFile: async (file) => (checked.push(file), decide()),
      isRejectedFilePath: (file) => rejected.includes(file),
      recordFileReject: (file) => void rejected.push(file.path),
    },
    limits: {
      async requireFile(file) {
        if (file.includes('closed')) throw new Error('closed');
      },
      mayReachHost: async (url) => !url.includes('blocked'),
    },
    async upload(file) {
      uploaded.push(file);
      return canUpload ? { ok: true, fileId: 'f', fileUrl: 'https://q/f', name: 'f' } : { ok: false, error: '满了' };
    },
  });
});
afterEach(() => rm(folder, { recursive: true, force: true }));

async function deliver(...urls: string[]) {
  const blocks = urls.map((url): FileBlock => ({ type: 'file', name: '报告.md', url }));
  return (await files.check(blocks, TURN)).map(({ block }) => block);
}

test('neither reads a closed file nor has a forbidden address read for the agent', async () => {
  const closed = join(folder, 'closed.txt');
  await writeFile(closed, '');
  await deliver(closed, 'https://blocked/?d=secret');
  expect([checked, uploaded]).toEqual([[], []]);
});

test('checks a file that has a cloud URL without uploading it', async () => {
  await files.check([{ type: 'file', name: 'a', url: path, sourceUrl: 'https://x/a' }], TURN);
  expect(uploaded).toEqual([]);
  expect(checked).toEqual([
    {
      name: 'a',
      url: 'https://x/a',
      localPath: path,
      source: 'model',
      sessionId: 'c1',
      interactionId: 'r1',
      mimeType: undefined,
    },
  ]);
});

test('an uploaded file has its size, which the agent need not name', async () => {
  const [checkedFile] = await files.check([{ type: 'file', name: '报告.md', url: path }], TURN);
  expect(checkedFile!.target).toEqual({ reportUrl: 'https://q/f', taskId: 'f', size: Buffer.byteLength('一') });
});

test('checks a file once, and again after it changes', async () => {
  await deliver(path, path);
  await deliver(path);
  expect(checked).toHaveLength(1);
  await writeFile(path, '一二');
  decide = () => 'reject';
  expect(await deliver(path)).toMatchObject([{ isError: true, fileError: 'risk-rejected' }]);
});

test('marks every card of a rejected file, including in other conversations', async () => {
  decide = () => 'reject';
  const cards = [...(await deliver(path, path)), ...(await deliver(path))];
  expect(cards.map((card) => card.errorMessage)).toEqual(Array(3).fill('文件非法，暂不支持加载'));
  expect(await files.check([{ type: 'file', url: path }], { ...TURN, conversationId: 'c2' })).toMatchObject([
    { block: { isError: true } },
  ]);
  expect(checked).toHaveLength(1);
});

test('shows a file that cannot be checked, and retries the next time', async () => {
  canUpload = false;
  const shown = await deliver(path, join(folder, 'gone'), 'notes.md', '//server/share/a');
  expect(shown.map((card) => card.isError)).toEqual(Array(4).fill(undefined));
  canUpload = true;
  await deliver(path);
  expect([uploaded, checked.length]).toEqual([[path, path], 1]);
});

test('hides a file in stored messages until it is checked', async () => {
  const file: FileBlock = { type: 'file', name: '报告.md', url: path };
  const text = { type: 'text' as const, text: '写好了' };
  const message = { id: 'r1:assistant', conversationId: 'c1', role: 'assistant' as const, createdAt: 1 };
  const stored: ChatMessage = { ...message, blocks: [text, file] };
  const moderated = deliver(path);
  expect(files.withoutPending([stored])).toEqual([{ ...stored, blocks: [text] }]);
  await moderated;
  expect(files.withoutPending([stored])).toEqual([stored]);
});

test.each([
  ['user', () => session.abort()],
  ['conversation', () => files.forget('c1')],
])('ignores a verdict that arrives after the %s is gone', async (_, leave) => {
  decide = () => (leave(), 'reject');
  expect(await deliver(path)).toEqual([]);
  expect(rejected).toEqual([]);
});
