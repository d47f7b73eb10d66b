import type { Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import type { ArtifactIndexDb } from './index-db.ts';
import { isIndexDamaged, openArtifactIndexDb, setIndexAside } from './open-index.ts';

/** One user's index database. Opened on first use and recreated when corruption is detected. */
export class IndexFile {
  readonly #path: string;
  readonly #log: Log;
  #db: Promise<ArtifactIndexDb | undefined> | undefined;
  #isClosed = false;

  /** With an empty path, the index is never opened. */
  constructor(path: string, log: Log) {
    this.#path = path;
    this.#log = log;
  }

  /** Resolves to undefined if the index is unavailable. Everything works without it, only slower. */
  open(): Promise<ArtifactIndexDb | undefined> {
    if (this.#isClosed || !this.#path) return Promise.resolve(undefined);
    this.#db ??= openArtifactIndexDb(this.#path, this.#log);
    return this.#db;
  }

  reportFailure(db: ArtifactIndexDb, text: string, error: unknown): void {
    if (this.#isClosed) return;
    this.#log.warn(`[artifact-index] ${text}: ${errorMessage(error)}`);
    // Several callers may hit the same corruption; only the first rebuilds.
    if (!isIndexDamaged(error) || !db.isOpen) return;
    this.#db = db
      .close()
      .then(() => setIndexAside(this.#path, this.#log))
      .then(() => openArtifactIndexDb(this.#path, this.#log));
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    await (await this.#db)?.close();
  }
}
