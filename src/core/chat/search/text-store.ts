import { existsSync } from 'node:fs';
import { CacheDatabase, type CacheFormat, type Database, type Log, measureSync, removePath } from '#core/base';
import type { SearchTextEntry } from './hits.ts';

/** The entries are JSON. */
type NewTexts = Map<string, { stamp: string; entries: string }>;

/** The searchable texts of each conversation, with the stamp of the state in which they were read. */
function openTexts(db: Database) {
  const find = db.prepareTexts<[string, string]>('SELECT entries FROM texts WHERE conversation_id = ? AND stamp = ?');
  const insert = db.prepare<[string, string, string]>('INSERT OR REPLACE INTO texts VALUES (?, ?, ?)');
  const ids = db.prepareTexts('SELECT conversation_id FROM texts');
  const remove = db.prepare<string>('DELETE FROM texts WHERE conversation_id = ?');
  return {
    get isOpen() {
      return db.isOpen;
    },
    close: () => db.close(),
    get(id: string, stamp: string): SearchTextEntry[] | undefined {
      const [entries] = find(id, stamp);
      return entries === undefined ? undefined : (JSON.parse(entries) as SearchTextEntry[]);
    },
    putAll(texts: NewTexts): void {
      measureSync('sqlite.write', 'search:put', () =>
        db.transaction(() => texts.forEach(({ stamp, entries }, id) => insert.run(id, stamp, entries))),
      );
    },
    remove(isRemoved: (id: string) => boolean): void {
      const removed = ids().filter(isRemoved);
      if (removed.length === 0) return;
      measureSync('sqlite.write', 'search:remove', () => {
        db.transaction(() => removed.forEach((id) => remove.run(id)));
        // Until then the file still holds what was removed.
        db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
      });
    },
  };
}

type Texts = ReturnType<typeof openTexts>;

const FORMAT: CacheFormat<Texts> = {
  schema: `
    PRAGMA secure_delete = ON;
    CREATE TABLE IF NOT EXISTS texts (
      conversation_id TEXT PRIMARY KEY,
      stamp TEXT NOT NULL,
      entries TEXT NOT NULL
    ) STRICT;
  `,
  version: 1,
  tables: openTexts,
  tag: 'chat-search',
  name: '搜索索引',
  busyTimeoutMs: 50,
  holdsTexts: true,
};

/**
 * How much is stored at once. One by one, storing the texts would take half as long as reading the histories, and a
 * large batch would block the core.
 */
const BATCH_CHARS = 500_000;

export type SearchTextStore = ReturnType<typeof createSearchTextStore>;

export const removeSearchTexts = (path: string) =>
  Promise.allSettled(['', '-wal', '-shm'].map((suffix) => removePath(path + suffix)));

/** Keeps one user's texts for the next start, whose first search then reads only what has changed. Never rejects. */
export function createSearchTextStore(path: string, log: Pick<Log, 'warn'>) {
  const database = new CacheDatabase(path, FORMAT, log);
  const unsaved: NewTexts = new Map();
  let unsavedChars = 0;
  let hasFailed = false;

  async function attempt<T>(work: (table: Texts) => T): Promise<T | undefined> {
    // On a full disk, each of thousands of texts would fail again.
    const texts = hasFailed ? undefined : await database.open();
    if (!texts) return undefined;
    try {
      return work(texts);
    } catch (error) {
      hasFailed = true;
      database.reportFailure(texts, '读写搜索索引失败', error);
      return undefined;
    }
  }

  async function save(): Promise<void> {
    const texts = new Map(unsaved);
    unsaved.clear();
    unsavedChars = 0;
    if (texts.size > 0) await attempt((table) => table.putAll(texts));
  }

  return {
    get: (id: string, stamp: string) => attempt((texts) => texts.get(id, stamp)),
    async put(id: string, stamp: string, entries: SearchTextEntry[]): Promise<void> {
      const json = JSON.stringify(entries);
      unsaved.set(id, { stamp, entries: json });
      unsavedChars += json.length;
      if (unsavedChars >= BATCH_CHARS) await save();
    },
    /** Call at the end. Removes the texts of conversations that are gone, and saves the others. */
    async close(isGone: (id: string) => boolean): Promise<void> {
      await save();
      // A user who never searches has no file.
      if (existsSync(path)) await attempt((texts) => texts.remove(isGone));
      await database.close();
      if (hasFailed) await removeSearchTexts(path);
    },
  };
}
