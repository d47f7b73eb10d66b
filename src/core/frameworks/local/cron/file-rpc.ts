import { randomUUID } from 'node:crypto';
import type { CronJobFileStore, CronJobPatch, CronJobRpc, GatewayCronJobRow } from '#core/cron';
import { textOf } from '#shared/lib/fields';
import { FrameworkError } from '../../errors.ts';

const notFound = (id: string) => new FrameworkError(`任务不存在: ${id}`, 'TASK_NOT_FOUND');

/** The job operations on the table's file, for a framework without a gateway. */
export class FileCronJobRpc implements CronJobRpc {
  readonly #store: CronJobFileStore;

  constructor(store: CronJobFileStore) {
    this.#store = store;
  }

  list(): Promise<GatewayCronJobRow[]> {
    return this.#store.list();
  }

  get(id: string): Promise<GatewayCronJobRow | undefined> {
    return this.#store.get(id);
  }

  create(job: CronJobPatch): Promise<GatewayCronJobRow> {
    const id = textOf(job.id) ?? randomUUID().replaceAll('-', '');
    return this.#store.upsert({ created_at: Date.now() / 1000, ...job, id });
  }

  async update(id: string, patch: CronJobPatch): Promise<GatewayCronJobRow> {
    if (!(await this.#store.get(id))) throw notFound(id);
    return this.#store.upsert({ ...patch, id });
  }

  async delete(id: string): Promise<void> {
    if (!(await this.#store.delete(id))) throw notFound(id);
  }
}
