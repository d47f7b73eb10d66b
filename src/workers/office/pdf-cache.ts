import { createHash } from 'node:crypto';
import { readFile, readdir, rm, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '#core/base';

export interface DocumentVersion {
  inputPath: string;
  mtimeMs: number;
}

const MAX_CACHE_BYTES = 512 * 1024 * 1024;
const MAX_UNUSED_MS = 30 * 24 * 3600 * 1000;
/** A new number leaves out the PDFs of earlier versions, which don't tell their paragraphs and tables. */
const CONVERSION = 3;
const PRUNE_INTERVAL_MS = 60_000;
/** Without this, pre-warming would retry a document that can't be converted every minute. */
const FAILURE_MEMORY_MS = 30 * 60_000;

/** Keeps converted PDFs on disk, and recent failures in memory. */
export class PdfCache {
  readonly #dir: string;
  readonly #maxBytes: number;
  /** The time of each failure, oldest first. */
  readonly #failures = new Map<string, number>();
  #prunedAt = -Infinity;

  constructor(dir: string, maxBytes = MAX_CACHE_BYTES) {
    this.#dir = dir;
    this.#maxBytes = maxBytes;
  }

  async get(version: DocumentVersion): Promise<Uint8Array | 'failed' | undefined> {
    const file = this.#fileOf(version);
    for (const [failed, at] of this.#failures) {
      if (performance.now() - at < FAILURE_MEMORY_MS) break;
      this.#failures.delete(failed);
    }
    if (this.#failures.has(file)) return 'failed';
    const pdf = await readFile(file).catch(() => undefined);
    if (!pdf?.length) return undefined;
    // Pruning takes the modification time as the time of the last use.
    await utimes(file, new Date(), new Date()).catch(() => undefined);
    return pdf;
  }

  async put(version: DocumentVersion, pdf: Uint8Array): Promise<void> {
    await writeFileAtomic(this.#fileOf(version), pdf, { mode: 0o600 });
    if (performance.now() - this.#prunedAt < PRUNE_INTERVAL_MS) return;
    this.#prunedAt = performance.now();
    await this.#prune();
  }

  putFailure(version: DocumentVersion): void {
    this.#failures.set(this.#fileOf(version), performance.now());
  }

  #fileOf({ inputPath, mtimeMs }: DocumentVersion): string {
    const key = `${inputPath}\0${mtimeMs}\0${CONVERSION}`;
    return join(this.#dir, `${createHash('sha256').update(key).digest('hex')}.pdf`);
  }

  /** Deletes the least recently used files. */
  async #prune(): Promise<void> {
    const paths = (await readdir(this.#dir)).map((name) => join(this.#dir, name));
    const files = await Promise.all(paths.map(async (path) => ({ path, found: await stat(path) })));
    let total = 0;
    for (const { path, found } of files.toSorted((a, b) => b.found.mtimeMs - a.found.mtimeMs)) {
      total += found.size;
      if (total > this.#maxBytes || Date.now() - found.mtimeMs > MAX_UNUSED_MS) await rm(path, { force: true });
    }
  }
}
