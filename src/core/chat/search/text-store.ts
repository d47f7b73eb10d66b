import { existsSync } from 'node:fs';
import { CacheDatabase, type CacheFormat, type Database, type Log, measureSync } from '#core/base';
import type { SearchTextEntry } from './hits.ts';

/** The searchable texts of each conversation, with the stamp of the state in which they were read. */
class TextTable {
  readonly #db: Database;
  readonly #statements: ReturnType<typeof prepare>;

  constructor(db: Database) {
    this.#db = db;
    this.#statements = prepare(db);
  }

  get isOpen(): boolean {
    return this.#db.isOpen;
  }

  get(id: string, stamp: string): SearchTextEntry[] | undefined {
    const [entries] = this.#statements.get(id, stamp);
    return entries === undefined ? undefined : (JSON.parse(entries) as SearchTextEntry[]);
  }

  put(id: string, stamp: string, entries: SearchTextEntry[]): void {
    const text = JSON.stringify(entries);
    measureSync('sqlite.write', `search:${id}`, () => this.#statements.put.run(id, stamp, text));
  }

  ids(): string[] {
    return this.#statements.ids();
  }

  remove(ids: string[]): void {
    if (ids.length === 0) return;
    measureSync('sqlite.write', 'search:remove', () => {
      this.#db.transaction(() => ids.forEach((id) => this.#statements.remove.run(id)));
      // Until then the file still holds what was removed.
      this.#db.exec('PRAGMA wal_checkpoint(TRUNCATE)');
    });
  }

  close(): Promise<void> {
    return this.#db.close();
  }
}

const FORMAT: CacheFormat<TextTable> = {
  schema: `
    PRAGMA secure_delete = ON;
    CREATE TABLE IF NOT EXISTS texts (
      conversation_id TEXT PRIMARY KEY,
      stamp TEXT NOT NULL,
      entries TEXT NOT NULL
    ) STRICT;
  `,
  version: 1,
  tables: (db) => new TextTable(db),
  tag: 'chat-search',
  name: '搜索索引',
  holdsTexts: true,
};

function prepare(db: Database) {
  return {
    get: db.prepareTexts<[string, string]>('SELECT entries FROM texts WHERE conversation_id = ? AND stamp = ?'),
    put: db.prepare<[string, string, string]>('INSERT OR REPLACE INTO texts VALUES (?, ?, ?)'),
    ids: db.prepareTexts('SELECT conversation_id FROM texts'),
    remove: db.prepare<string>('DELETE FROM texts WHERE conversation_id = ?'),
  };
}

export type SearchTextStore = ReturnType<typeof createSearchTextStore>;

/** Keeps one user's texts for the next start, whose first search then reads only what has changed. Never rejects. */
export function createSearchTextStore(path: string, log: Pick<Log, 'warn'>) {
  const database = new CacheDatabase(path, FORMAT, log);
  let hasFailed = false;

  async function attempt<T>(work: (table: TextTable) => T): Promise<T | undefined> {
    const table = await database.open();
    // On a full disk, each of thousands of texts would fail again.
    if (!table || hasFailed) return undefined;
    try {
      return work(table);
    } catch (error) {
      hasFailed = true;
      database.reportFailure(table, '读写搜索索引失败', error);
      return undefined;
    }
  }

  return {
    get: (id: string, stamp: string) => attempt((table) => table.get(id, stamp)),
    put: (id: string, stamp: string, entries: SearchTextEntry[]) => attempt((table) => table.put(id, stamp, entries)),
    async remove(isRemoved: (id: string) => boolean): Promise<void> {
      // Each start calls this. It creates no file for a user who never searches.
      if (existsSync(path)) await attempt((table) => table.remove(table.ids().filter(isRemoved)));
    },
    close: () => database.close(),
  };
}
