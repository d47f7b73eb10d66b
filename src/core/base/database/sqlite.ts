import { setImmediate } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { DatabaseSyncInstance, StatementSyncInstance } from '@photostructure/sqlite';

type Arguments<Params> = Params extends unknown[] ? Params : [Params];

interface Statement<Params, Row> {
  run(...params: Arguments<Params>): { changes: number };
  get(...params: Arguments<Params>): Row | undefined;
  all(...params: Arguments<Params>): Row[];
}

/** A typed connection. It uses only the interface of `node:sqlite`, which can replace the package on Node 22. */
export class Database {
  readonly #db: DatabaseSyncInstance;
  /** The only references to the native statements, so that `close` can release them. */
  readonly #prepared: StatementSyncInstance[] = [];

  constructor(db: DatabaseSyncInstance) {
    this.#db = db;
  }

  get isOpen(): boolean {
    return this.#db.isOpen;
  }

  exec(sql: string): void {
    this.#db.exec(sql);
  }

  /** An object of named parameters may have more fields than the statement uses. */
  prepare<Params = [], Row = never>(sql: string): Statement<Params, Row> {
    const index = this.#prepared.push(this.#db.prepare(sql)) - 1;
    const native = () => {
      if (!this.isOpen) throw new Error('The database is closed');
      return this.#prepared[index]!;
    };
    native().setAllowUnknownNamedParameters(true);
    return {
      run: (...params) => native().run(...params),
      get: (...params) => native().get(...params),
      all: (...params) => native().all(...params),
    };
  }

  /** Prepares a query for one text column. */
  prepareTexts<Params = []>(sql: string): (...params: Arguments<Params>) => string[] {
    const query = this.prepare<Params, Record<string, string>>(sql);
    return (...params) => query.all(...params).map((row) => Object.values(row)[0]!);
  }

  transaction(work: () => void): void {
    this.exec('BEGIN IMMEDIATE');
    try {
      work();
      this.exec('COMMIT');
    } catch (error) {
      // Some errors, such as a full disk, have already rolled the transaction back.
      if (this.#db.isTransaction) this.exec('ROLLBACK');
      throw error;
    }
  }

  /** Closes the connection at once, and resolves when its files are released. */
  async close(): Promise<void> {
    if (!this.isOpen) return;
    this.#db.close();
    if (this.#prepared.splice(0).length === 0) return;
    // The package keeps the files open until every statement is garbage collected, and has no call that frees one.
    // Until then the write-ahead log isn't merged, and Windows can't rename or delete the files.
    await setImmediate();
    setFlagsFromString('--expose-gc');
    (runInNewContext('gc') as () => void)();
    await setImmediate();
  }
}
