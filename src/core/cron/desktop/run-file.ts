import { join } from 'node:path';
import { readJsonFile, writeFileAtomic } from '#core/base';
import type { CronRun } from '#shared/cron/cron';
import { SerialQueue } from '#shared/lib/async';
import { isFields } from '#shared/lib/fields';

const MAX_RUNS = 500;

/** The runs that the desktop fired itself, oldest first. */
export class CronRunFileStore {
  readonly #path: string;
  readonly #queue = new SerialQueue();

  constructor(folder: string) {
    this.#path = join(folder, 'cron-runs.json');
  }

  all(): Promise<CronRun[]> {
    return this.#queue.run(() => this.#read());
  }

  append(run: CronRun): Promise<void> {
    return this.change((runs) => [...runs, run].slice(-MAX_RUNS));
  }

  patch(id: string, patch: Partial<CronRun>): Promise<void> {
    return this.change((runs) => runs.map((run) => (run.id === id ? { ...run, ...patch } : run)));
  }

  /** Skips the write if the edit changed no run. */
  change(edit: (runs: readonly CronRun[]) => CronRun[]): Promise<void> {
    return this.#queue.run(async () => {
      const before = await this.#read();
      const after = edit(before);
      if (after.length === before.length && after.every((run, index) => run === before[index])) return;
      await writeFileAtomic(this.#path, JSON.stringify(after, null, 2));
    });
  }

  async #read(): Promise<CronRun[]> {
    const parse = (value: unknown) =>
      Array.isArray(value) ? (value.filter(isFields) as object[] as CronRun[]) : undefined;
    return (await readJsonFile(this.#path, parse)) ?? [];
  }
}
