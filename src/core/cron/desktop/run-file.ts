import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import type { CronRun } from '#shared/cron/cron';
import { isFields } from '#shared/lib/fields';

const MAX_RUNS = 500;

const FORMAT = {
  initial: (): readonly CronRun[] => [],
  parse: (json: unknown) => (Array.isArray(json) ? (json.filter(isFields) as object[] as CronRun[]) : undefined),
};

/** The runs that the desktop fired itself, oldest first. */
export class CronRunFileStore {
  readonly #file: StateFile<readonly CronRun[]>;

  constructor(folder: string, log: Pick<Log, 'warn'>) {
    this.#file = new StateFile(join(folder, 'cron-runs.json'), FORMAT, { log });
  }

  all(): Promise<readonly CronRun[]> {
    return this.#file.open();
  }

  append(run: CronRun): void {
    this.#file.note((runs) => [...runs, run].slice(-MAX_RUNS));
  }

  patch(id: string, patch: Partial<CronRun>): void {
    this.#file.note((runs) => runs.map((run) => (run.id === id ? { ...run, ...patch } : run)));
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}
