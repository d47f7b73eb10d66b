/*
 * Measures how long the application needs to index the files that conversations have produced,
 * first from nothing and then after one more conversation. The conversations are written straight
 * into the session store while the application is closed. The baseline does the bare minimum on
 * the same data, so it has to run before the extra conversation is added. The first index's time
 * is in turn the floor for the second.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { DatabaseSync } from '@photostructure/sqlite';
import { delay } from '#shared/lib/async';
import type { SessionStore } from '../../dev/agent/sessions.ts';
import type { TestComputer } from '../support/application.ts';
import { openFileTree } from './file-tree.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { openSessions } from './sessions.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

/**
 * The file tree must have at least one folder more than this, as the next one serves the new
 * conversation.
 */
const CONVERSATIONS = 1000;
/** Detected in the log, because polling through the window would slow down the indexing. */
const INDEX_IS_BUILT = '首次产物索引建立完成';

/** Measures indexing the artifacts of 1,000 conversations with 100 files each. */
export async function measureArtifacts(computer: TestComputer): Promise<Row[]> {
  const { folders } = await openFileTree(computer);
  const store = await openSessions(computer);
  for (const [index, folder] of folders.slice(0, CONVERSATIONS).entries()) {
    await writeArtifacts(store, `products-${index}`, folder);
  }

  const plain = await timeBaseline(computer);
  const first = await timeUntil(computer, async () => (await computer.log()).includes(INDEX_IS_BUILT));
  await writeArtifacts(store, 'new', folders[CONVERSATIONS]!);
  // Waits for the new conversation itself to be listed, since a message about the first index
  // would say nothing about this one.
  const second = await timeUntil(computer, (page) =>
    page.evaluate(`zarn.files.listConversationArtifacts().then(({ entries }) =>
      entries.some(({ conversationId }) => conversationId === 'new'))`),
  );
  // Clean up so these conversations don't slow down other benchmarks.
  for (const { session_id } of store.list()) store.delete(session_id);
  return [
    {
      what: 'First index of 100,000 produced files',
      unit: 'ms',
      figures: [first],
      floor: 'plain stat and insert',
      floors: [plain],
      aim: { timesFloor: 6 },
    },
    {
      what: 'Reindex with one new conversation',
      unit: 'ms',
      figures: [second],
      floor: 'the first index',
      floors: [first],
      aim: { timesFloor: 0.2 },
    },
  ];
}

/**
 * Stores a conversation with a single finished turn that lists every file of the folder.
 */
async function writeArtifacts(store: SessionStore, id: string, folder: string): Promise<void> {
  const files = (await readdir(folder)).map((name) => ({ name, path: join(folder, name) }));
  const { log } = store.create(id, { title: id, project_dir: folder });
  log.startTurn(id, '写报告');
  log.appendToTurn(id, 'chat.file', { files });
  log.appendToTurn(id, 'chat.final', {});
}

/** Returns the milliseconds from the first artifact request until the condition is true. */
async function timeUntil(computer: TestComputer, holds: (page: PageTools) => Promise<boolean>): Promise<number> {
  const { page, close } = await openApplication(computer);
  await page.timeWhen(AGENT_IS_READY);
  // Starts after the agent is ready, so the application's start is not counted.
  const startedAt = performance.now();
  await page.evaluate('zarn.files.listConversationArtifacts()');
  // The request may return before the index is complete, so the condition decides. Polling can add
  // some 50 ms to the result.
  while (!(await holds(page))) await delay(50);
  const time = performance.now() - startedAt;
  await close();
  return time;
}

/** Baseline in milliseconds: reads the conversations, stats each file and inserts it into SQLite. */
async function timeBaseline(computer: TestComputer): Promise<number> {
  // Includes creating the database and loading the conversations.
  const startedAt = performance.now();
  const path = join(computer.dir, 'plain.db');
  const db = new DatabaseSync(path);
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL');
  // The primary key makes a repeated path fail, so no two conversations may share a folder.
  db.exec('CREATE TABLE files (path TEXT PRIMARY KEY, size INTEGER, time REAL)');
  const insert = db.prepare('INSERT INTO files VALUES (?, ?, ?)');
  const store = await openSessions(computer);
  for (const { session_id } of store.list()) {
    const files = store.get(session_id)!.log.records.flatMap((record) => record.files ?? []);
    const stats = await Promise.all(files.map((file) => stat(file.path)));
    // One transaction for each conversation means 1,000 commits instead of 100,000. The stats are
    // awaited beforehand, so the transaction contains nothing but inserts.
    db.exec('BEGIN');
    files.forEach((file, index) => insert.run(file.path, stats[index]!.size, stats[index]!.mtimeMs));
    db.exec('COMMIT');
  }
  db.close();
  return performance.now() - startedAt;
}
