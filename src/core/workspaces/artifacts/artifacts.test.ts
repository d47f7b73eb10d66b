/*
 * Runs ConversationArtifactService against real files and a real index in a temporary folder,
 * while the conversations and their histories come from the variables below. Tests change those
 * variables or the disk and then poll the listing, because indexing goes on in the background.
 * Stopping and starting within a test acts as a restart: the new service gets the same root and so
 * finds the index left there. Later tests cover drives that vanish or hang, a partly readable
 * conversation list, and a damaged or unavailable index.
 */
import { mkdir, mkdtemp, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import systemPath, { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { canMount, mountSilentDrive } from '#core/base/testing';
import type { ChatMessage, Conversation, FileBlock } from '#shared/chat/chat';
import { delay } from '#shared/lib/async';
import { FolderRules } from '../paths.ts';
import type { CloudFiles, KnownCopy } from './locate.ts';
import { ConversationArtifactService, type ConversationArtifactServiceDeps } from './service.ts';

let home: string;
let project: string;
let conversations: Conversation[];
/**
 * An id without an entry here makes getMessages throw, which is how a test gets an unreadable
 * history.
 */
let histories: Map<string, ChatMessage[]>;
/**
 * Ids are recorded before the history is looked up, so failed reads are included.
 */
let reads: string[];
let warnings: string[];
let service: ConversationArtifactService;
let abort: AbortController;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'artifacts-'));
  project = join(home, 'project');
  conversations = [];
  histories = new Map();
  reads = [];
  warnings = [];
  await mkdir(join(project, 'sub'), { recursive: true });
  await start();
});
afterEach(async () => {
  await stop();
  await rm(home, { recursive: true, force: true });
});

/**
 * Entries in `more` replace whole dependencies: a test that passes cloudFiles has to supply all
 * three of its functions.
 */
async function start(more: Partial<ConversationArtifactServiceDeps> = {}): Promise<void> {
  service = new ConversationArtifactService({
    folders: new FolderRules(systemPath),
    log: { info() {}, warn: (text) => void warnings.push(text), error() {}, writeAudit() {} },
    presentPath: async (path) => path,
    cloudFiles: {
      waitUntilConversationDataReady: async () => false,
      locateCloudFile: async () => undefined,
      listKnownCopies: async () => [],
    },
    // Naming both environments marks the list as complete, so a conversation that is absent from
    // it counts as deleted.
    readConversationListing: async () => ({ conversations, readEnvironments: ['本地', '云端'] }),
    async getMessages(id) {
      reads.push(id);
      const messages = histories.get(id);
      if (!messages) throw new Error('no history');
      return messages;
    },
    resolveProjectDir: async () => project,
    listWorkspaces: async () => [{ id: 'w', name: '季度报告', hostPath: project, runtimePath: project }],
    hasActiveRun: () => false,
    ...more,
  });
  // An aborted signal stays aborted, so every start needs a new controller.
  abort = new AbortController();
  await service.enter({ uid: 'u', key: 'u', root: join(home, 'user'), signal: abort.signal });
}

async function stop(): Promise<void> {
  abort.abort();
  await service.leave();
}

const file = (url: string): FileBlock => ({ type: 'file', url });

/**
 * Replaces the conversation together with its history. The user message names asked.txt, which
 * must stay out of the listing even when it exists, because files in user messages are not
 * collected.
 */
function setConversation(id: string, files: FileBlock[], updatedAt = 1): void {
  const rest = conversations.filter((conversation) => conversation.id !== id);
  conversations = [...rest, { id, title: `${id} 的标题`, createdAt: 1, updatedAt }];
  const message = { conversationId: id, createdAt: 1 };
  histories.set(id, [
    { ...message, id: `${id}:user`, role: 'user', blocks: [file(join(project, 'asked.txt'))] },
    { ...message, id: `${id}:assistant`, role: 'assistant', blocks: files },
  ]);
}

/**
 * Sorted, so that expectations don't depend on the order in which the service returns its entries.
 */
async function listed(): Promise<string[]> {
  const listing = await service.list();
  if (!listing.ok) throw new Error(listing.error);
  return listing.entries.map((entry) => `${entry.conversationId} ${entry.relativePath}`).sort();
}

async function untilIndexed(): Promise<void> {
  // A failed listing, or one without indexing state, counts as active. The wait therefore ends
  // only on a good listing that reports indexing as finished.
  const isActive = async () => {
    const listing = await service.list();
    return !listing.ok || !listing.indexing || listing.indexing.active;
  };
  await expect.poll(isActive).toBe(false);
}

/**
 * Each file contains its own name, which fixes its size: c.md has 4 bytes and sub/a.md has 8.
 */
async function write(...names: string[]): Promise<void> {
  for (const name of names) await writeFile(join(project, name), name);
}

test('lists each file once, follows moved files and omits missing ones', async () => {
  await write('asked.txt', 'a.md', 'sub/b.md', 'c.md');
  await writeFile(join(home, 'outside.md'), '');
  // Both a.md blocks lead to one file and give one entry. The data URL is no path, so that block
  // falls back to its name, b.md, which is found in the sub folder. The last three blocks must
  // give no entry.
  setConversation('one', [
    file(join(project, 'a.md')),
    { type: 'file', name: 'a.md' },
    { type: 'file', name: 'b.md', url: 'data:text/plain,b' },
    file(`"${join(home, 'outside.md')}"`),
    file('../missing.md'),
    file('/dev/null'),
    file('https://example.org/report.pdf'),
  ]);
  setConversation('two', [file(join(project, 'c.md'))]);
  // The first listing returns without waiting for the scan, so it is still empty.
  expect(await service.list()).toMatchObject({ ok: true, entries: [], indexing: { active: true } });
  await untilIndexed();
  const all = ['one a.md', 'one outside.md', 'one sub/b.md', 'two c.md'];
  expect(await listed()).toEqual(all);
  const listing = await service.list();
  expect(listing.ok && listing.entries.find(({ name }) => name === 'c.md')).toEqual({
    id: `artifact:two:${process.platform === 'win32' ? join(project, 'c.md').toLowerCase() : join(project, 'c.md')}`,
    name: 'c.md',
    path: join(project, 'c.md'),
    size: 4,
    modifiedAt: expect.stringMatching(/^\d{4}-.*Z$/),
    conversationId: 'two',
    conversationTitle: 'two 的标题',
    workspaceId: 'w',
    workspaceName: '季度报告',
    relativePath: 'c.md',
    origin: 'local',
    messageId: 'two:assistant',
  });

  // A rename keeps the name, size and modification time here, whereas b.md is really gone and must
  // not be reported as moved.
  await rename(join(project, 'c.md'), join(project, 'sub/c.md'));
  await rm(join(project, 'sub/b.md'));
  const placeOf = (name: string) => service.findMoved(join(project, name));
  // Before and after the next listing has noticed it.
  expect([await placeOf('c.md'), await placeOf('sub/b.md')]).toEqual([join(project, 'sub/c.md'), undefined]);
  expect(await listed()).toEqual(['one a.md', 'one outside.md', 'two sub/c.md']);

  // It is also known after its conversation has gone on.
  await write('d.md');
  // The history still declares c.md at its old path, so this rescan must not undo the move to sub.
  setConversation('two', [file(join(project, 'c.md')), file('d.md')], 2);
  service.noteTurnEnd('two');
  await expect.poll(listed).toEqual(['one a.md', 'one outside.md', 'two d.md', 'two sub/c.md']);

  // None of these is known to be the file that is gone.
  await write('outside.md', 'sub/a.md');
  // The files just written share only their names with the ones removed here: sub/a.md has 8 bytes
  // against 4, and the project's outside.md has 10 against 0.
  await rm(join(project, 'a.md'));
  await rm(join(home, 'outside.md'));
  expect(await listed()).toEqual(['two d.md', 'two sub/c.md']);
  expect([await placeOf('c.md'), await placeOf('a.md')]).toEqual([join(project, 'sub/c.md'), undefined]);
  await rename(join(project, 'd.md'), join(project, 'final.md'));
  await writeFile(join(project, 'sub/d.md'), 'last year');
  // d.md and final.md now both point to the renamed file, which may be listed only once. The
  // unrelated sub/d.md, with 9 bytes instead of 4, must not be taken for d.md.
  setConversation('two', [file(join(project, 'c.md')), file('d.md'), file('final.md')], 3);
  service.noteTurnEnd('two');
  await expect.poll(listed).toEqual(['two final.md', 'two sub/c.md']);
});

test('rescans only changed conversations, and reassigns a file when its first conversation is deleted', async () => {
  await write('a.md', 'b.md');
  setConversation('one', [file('a.md')]);
  conversations.push({ id: 'unreadable', title: '', createdAt: 1, updatedAt: 1 });
  await untilIndexed();
  expect(await listed()).toEqual(['one a.md']);
  await stop();

  await start();
  // Cleared after the restart, so that reads made by the first service don't count.
  reads = [];
  // Both conversations reference a.md, but "one" already owns it, so "two" is listed with b.md
  // only.
  setConversation('two', [file('a.md'), file('b.md')], 2);
  await expect.poll(listed).toEqual(['one a.md', 'two b.md']);
  expect(reads).not.toContain('one');
  // A failed read doesn't count as a scan, so this conversation is tried again although its
  // updatedAt is unchanged.
  expect(reads).toContain('unreadable');

  // The updatedAt of "two" stays 2, so it gets a.md only if the deletion itself causes a rescan.
  conversations = conversations.filter(({ id }) => id !== 'one');
  await expect.poll(listed).toEqual(['two a.md', 'two b.md']);
});

test('lists a cloud file once it is downloaded, without a search for each one that is not', async () => {
  const searched: string[] = [];
  const copies: KnownCopy[] = [];
  const cloudFiles: CloudFiles = {
    waitUntilConversationDataReady: async () => true,
    locateCloudFile: async (_conversationId, url) => void searched.push(url),
    listKnownCopies: async () => copies,
  };
  await stop();
  await start({ cloudFiles });
  setConversation('cloud', [file('https://files.example/a.pdf'), file('https://files.example/b.pdf')]);
  await untilIndexed();
  // Searches during indexing are allowed. Emptying the array in place leaves only those that the
  // listings below make.
  searched.splice(0);
  expect(await listed()).toEqual([]);
  await write('a.pdf', 'b.pdf');
  // Only a.pdf becomes a known copy. b.pdf lies in the same folder, but its name alone must not
  // link it to the URL.
  copies.push({ path: join(project, 'a.pdf'), url: 'https://files.example/a.pdf', conversationId: 'cloud' });
  expect(await listed()).toEqual(['cloud a.pdf']);
  expect(searched).toEqual([]);
});

test('lists all files again as soon as their drive is back', async () => {
  const names = Array.from({ length: 100 }, (_, index) => `${index}.md`);
  await write(...names);
  setConversation(
    'one',
    names.map((name) => file(name)),
  );
  await untilIndexed();
  await rename(project, `${project}-away`);
  expect(await listed()).toEqual([]);
  await rename(`${project}-away`, project);
  // Not polled: the very first listing after the return has to contain all 100 files.
  expect(await listed()).toHaveLength(100);
});

test.runIf(canMount())('keeps the files of a changed conversation whose drive does not answer', async () => {
  await write('a.md');
  await writeFile(join(home, 'b.md'), '');
  // One conversation is scanned at a time.
  await stop();
  await start({ resolveProjectDir: async (id) => (id === 'one' ? project : home), hasActiveRun: () => true });
  setConversation('one', [file('a.md')]);
  await untilIndexed();
  // The mount covers the project folder, so a.md can be neither confirmed nor ruled out.
  const unmount = mountSilentDrive(project);
  try {
    // The list of drives is read once a second.
    await delay(1100);
    setConversation('one', [file('a.md')], 2);
    setConversation('two', [file('b.md')], 2);
    // The arrival of b.md shows that the silent drive doesn't hold up the scan of the other
    // conversation.
    await expect.poll(listed).toContain('two b.md');
    expect(await listed()).toEqual(['one a.md', 'two b.md']);
  } finally {
    // Has to happen even after a failure, since afterEach deletes the folder that contains the
    // mount.
    unmount();
  }
});

test('keeps the files of local conversations while only the cloud list can be read', async () => {
  await write('a.md', 'b.md');
  setConversation('local', [file('a.md')]);
  await untilIndexed();
  await stop();

  conversations = [];
  setConversation('cloud', [file('b.md')]);
  // Only the cloud was read, so the absence of "local" from the list doesn't mean that it was
  // deleted.
  await start({ readConversationListing: async () => ({ conversations, readEnvironments: ['云端'] }) });
  await expect.poll(listed).toContain('cloud b.md');
  expect(await listed()).toEqual(['cloud b.md', 'local a.md']);
});

test('lists a file of a running turn immediately and fills in its message id later', async () => {
  await write('new.md');
  setConversation('one', []);
  // The history has no file block yet, so the entry can only come from this call.
  service.noteLiveFileBlock('one', file('new.md'));
  await expect.poll(listed).toEqual(['one new.md']);
  setConversation('one', [file('new.md')]);
  service.noteTurnEnd('one');
  const messageId = async () => {
    const listing = await service.list();
    return listing.ok && listing.entries[0]?.messageId;
  };
  await expect.poll(messageId).toBe('one:assistant');
});

test.each<[string, (path: string) => Promise<void>]>([
  ['overwritten', (path) => writeFile(path, 'not a database at all')],
  [
    'corrupted in the middle',
    async (path) => {
      // Leaves the first 8192 bytes intact, including the SQLite header, and overwrites the rest.
      // With a size of 40960, 36864 bytes are written from 8192 on, ending at 45056.
      const { size } = await stat(path);
      const damaged = await open(path, 'r+');
      await damaged.write(Buffer.alloc(size - 4096, 0x5a), 0, size - 4096, 4096 * 2);
      await damaged.close();
    },
  ],
  [
    'from a newer version',
    async (path) => {
      const db = new DatabaseSync(path);
      // Higher than the version 1 that ARTIFACT_INDEX declares.
      db.exec('PRAGMA user_version = 99');
      db.close();
    },
  ],
])('backs up and rebuilds an index that is %s', async (_kind, damage) => {
  await write('a.md');
  setConversation('one', [file('a.md')]);
  await untilIndexed();
  // The service must have let go of the database before the test damages it.
  await stop();
  const folder = join(home, 'user');
  const [database] = await readdir(folder);
  await damage(join(folder, database!));

  await start();
  await expect.poll(listed).toEqual(['one a.md']);
  await untilIndexed();
  expect(await listed()).toEqual(['one a.md']);
  expect((await readdir(folder)).filter((name) => name.includes('.corrupt-'))).toHaveLength(1);
});

test('falls back to reading the conversations when there is no index', async () => {
  await write('a.md');
  setConversation('one', [file('a.md')]);
  // A plain file takes the place of the index folder. This works only while that folder doesn't
  // exist yet, as writeFile fails on a directory.
  await writeFile(join(home, 'user'), 'no folder');
  expect(await listed()).toEqual(['one a.md']);
  expect(await service.list()).toMatchObject({ ok: true, truncated: false });
  // Two listings were made, but the history was read once.
  expect(reads).toEqual(['one']);
  expect(warnings.at(-1)).toContain('产物索引不可用');
});
