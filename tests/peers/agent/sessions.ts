/*
 * Keeps each session as a folder with a metadata file and a log of records, one JSON value per
 * line. Nothing is held in memory, so two processes that use the same workspace see each other's
 * changes at the next read.
 */
import { randomBytes } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Fields } from './frames.ts';

/** The agent gives all times in seconds. */
export const now = () => Date.now() / 1000;

/** The sessions on disk, which the agent and its gateway share. */
export class Sessions {
  readonly #dir: string;

  constructor(workspace: string) {
    this.#dir = join(workspace, 'agent', 'sessions');
    mkdirSync(this.#dir, { recursive: true });
  }

  has(id: string): boolean {
    return existsSync(join(this.#dir, id));
  }

  /** The metadata leaves out the id, which is the folder's name. */
  list(): Fields[] {
    // Each entry of the directory is taken for a session, so nothing else may be stored there.
    return readdirSync(this.#dir).map((id) => ({ session_id: id, ...this.#metadata(id) }));
  }

  create(fields: Fields): string {
    const id = `20261228.${randomBytes(5).toString('hex')}`;
    mkdirSync(join(this.#dir, id));
    this.#write(id, { created_at: now(), ...fields });
    return id;
  }

  change(id: string, fields: Fields): void {
    // Merges into what is on disk: fields that aren't named keep their value.
    this.#write(id, { ...this.#metadata(id), ...fields });
  }

  delete(id: string): void {
    rmSync(join(this.#dir, id), { recursive: true });
  }

  /** Oldest first. */
  records(id: string): Fields[] {
    const file = join(this.#dir, id, 'records.jsonl');
    // The file appears with the first record, so a new session simply has none.
    if (!existsSync(file)) return [];
    return readFileSync(file, 'utf8')
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line));
  }

  record(id: string, record: Fields): void {
    // A session may be deleted while a run is still going, and its late records are then dropped.
    if (!this.has(id)) return;
    // The record's own fields come last, so a caller can set the id itself, as the gateway does
    // for a job's question.
    const complete = { id: `r-${randomBytes(4).toString('hex')}`, createdAt: new Date().toISOString(), ...record };
    appendFileSync(join(this.#dir, id, 'records.jsonl'), `${JSON.stringify(complete)}\n`);
  }

  #metadata(id: string): Fields {
    return JSON.parse(readFileSync(join(this.#dir, id, 'metadata.json'), 'utf8'));
  }

  #write(id: string, metadata: Fields): void {
    writeFileSync(join(this.#dir, id, 'metadata.json'), JSON.stringify(metadata));
  }
}
