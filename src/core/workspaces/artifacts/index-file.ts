import type { Log } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import type { ArtifactIndexDb } from './index-db.ts';
import { isIndexDamaged, openArtifactIndexDb, setIndexAside } from './open-index.ts';

/** The index of one user: opened on first use, and begun anew once damage shows. */
export class IndexFile {
  readonly #path: string;
  readonly #log: Log;
  #db: Promise<ArtifactIndexDb | undefined> | undefined;
  #isClosed = false;

  constructor(path: string, log: Log) {
    this.#path = path;
    this.#log = log;
  }

  /** Undefined when there can't be an index: everything works without one, only slower. */
  open(): Promise<ArtifactIndexDb | undefined> {
    if (this.#isClosed) return Promise.resolve(undefined);
    this.#db ??= openArtifactIndexDb(this.#path, this.#log);
    return this.#db;
  }

  reportFailure(db: ArtifactIndexDb, text: string, error: unknown): void {
    if (this.#isClosed) return;
    this.#log.warn(`[artifact-index] ${text}: ${errorMessage(error)}`);
    // Several may meet the same damage.
    if (!isIndexDamaged(error) || !db.isOpen) return;
    db.close();
    this.#db = setIndexAside(this.#path, this.#log).then(() => openArtifactIndexDb(this.#path, this.#log));
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    (await this.#db)?.close();
  }
}
