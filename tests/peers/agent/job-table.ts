/*
 * Stores the scheduled jobs in one JSON file of the workspace. Nothing is cached: each call reads
 * the file again, and each change writes it whole, so jobs added by another process are seen at
 * the next call.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Fields } from './frames.ts';
import { now } from './sessions.ts';

/** The scheduled jobs on disk, to which the agent may add as well. */
export class JobTable {
  readonly #file: string;

  constructor(workspace: string) {
    this.#file = join(workspace, 'cron_jobs.json');
  }

  list(): Fields[] {
    return existsSync(this.#file) ? JSON.parse(readFileSync(this.#file, 'utf8')).jobs : [];
  }

  get(id: string): Fields {
    const job = this.list().find((candidate) => candidate.id === id);
    if (!job) throw new Error('no such job');
    return job;
  }

  /** An id is a number written as text. */
  add(fields: Fields): Fields {
    const jobs = this.list();
    // The 1000 makes the first id 1001, even for an empty table. The id stands after the spread,
    // so it replaces one that the caller sent.
    const job = { ...fields, id: String(1 + Math.max(1000, ...jobs.map(({ id }) => Number(id)))), created_at: now() };
    this.#save([...jobs, job]);
    return job;
  }

  update(id: string, patch: Fields): Fields {
    const job = { ...this.get(id), ...patch, updated_at: now() };
    this.#save(this.list().map((other) => (other.id === id ? job : other)));
    return job;
  }

  delete(id: string): void {
    // Called only for its error when the id is unknown.
    this.get(id);
    this.#save(this.list().filter((job) => job.id !== id));
  }

  #save(jobs: Fields[]): void {
    writeFileSync(this.#file, JSON.stringify({ jobs }));
  }
}
