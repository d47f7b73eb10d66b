import { type CronJobPatch, type CronJobRpc, type GatewayCronJobRow, gatewayCronJobRows, pointsOf } from '#core/cron';
import type { GatewayWebEndpoint } from '#core/runtime';
import type { FileBlock } from '#shared/chat/chat';
import type { CronRun } from '#shared/cron/cron';
import { type RunSelection, selectRuns } from '#shared/cron/select-runs';
import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import { type Fields, idOf, isFields, itemsOf, textOf } from '#shared/lib/fields';
import { FrameworkError } from '../../errors.ts';
import { mapChatFileEntry } from '../records/records.ts';
import { selectRunsInThread } from './run-list.ts';
import { GatewayWebClient, type GatewayEvent, type GatewayWebEvents, type RequestOptions } from './web-client.ts';

const ATTEMPTS = 3;
const RETRY_DELAY_MS = 2_000;

/** RPC client for the gateway's scheduled jobs. The gateway runs them itself. */
export class GatewayCronJobRpc implements CronJobRpc {
  readonly #client: GatewayWebClient;
  readonly #runListProgram: string;

  /** `runListProgram` is the thread that reads a long list of runs. */
  constructor(client: GatewayWebClient, runListProgram: string) {
    this.#client = client;
    this.#runListProgram = runListProgram;
  }

  async list(): Promise<GatewayCronJobRow[]> {
    const { jobs } = await this.#requestWithRetry('cron.job.list');
    return gatewayCronJobRows(jobs);
  }

  async get(id: string): Promise<GatewayCronJobRow | undefined> {
    try {
      const { job } = await this.#requestWithRetry('cron.job.get', { id });
      return gatewayCronJobRows([job])[0];
    } catch (error) {
      if (errorCode(error)?.includes('NOT_FOUND')) return undefined;
      throw error;
    }
  }

  async create(job: CronJobPatch): Promise<GatewayCronJobRow> {
    return jobOf('cron.job.create', await this.#client.request('cron.job.create', job));
  }

  async update(id: string, patch: CronJobPatch): Promise<GatewayCronJobRow> {
    return jobOf('cron.job.update', await this.#requestWithRetry('cron.job.update', { id, patch }));
  }

  async delete(id: string): Promise<void> {
    try {
      await this.#client.request('cron.job.delete', { id });
    } catch (error) {
      if (!isDisconnectError(error)) throw error;
      // The gateway may have deleted the job just before it disconnected.
      if (await this.get(id)) await this.#client.request('cron.job.delete', { id });
    }
  }

  async runNow(id: string): Promise<void> {
    await this.#client.request('cron.job.run_now', { id });
  }

  /** The gateway can only list all of its runs, which may be tens of megabytes after two years. */
  async listRuns(wanted: RunSelection = {}): Promise<CronRun[]> {
    const readLarge = async (message: Buffer) => {
      return { runs: await selectRunsInThread(this.#runListProgram, message, wanted) };
    };
    const { runs } = await this.#requestWithRetry('cron.run.list', {}, { readLarge });
    return selectRuns(runs, wanted);
  }

  /** Calls any other gateway method. */
  rawRequest(method: string, params: Fields, timeoutMs?: number): Promise<Fields> {
    return this.#client.request(method, params, { timeoutMs });
  }

  close(): void {
    this.#client.disconnect();
  }

  /** Retries once after a disconnect. Use it only for idempotent methods. */
  async #requestWithRetry(method: string, params?: Fields, options?: RequestOptions): Promise<Fields> {
    try {
      return await this.#client.request(method, params, options);
    } catch (error) {
      if (!isDisconnectError(error)) throw error;
      return this.#client.request(method, params, options);
    }
  }
}

function isDisconnectError(error: unknown): boolean {
  return errorCode(error) === 'FRAMEWORK_DISCONNECTED';
}

function jobOf(method: string, { job }: Fields): GatewayCronJobRow {
  const [row] = gatewayCronJobRows([job]);
  if (!row) throw new FrameworkError(`${method} 未返回任务`, 'CRON_RPC_FAILED');
  return row;
}

/** Tries each endpoint in order, with retries. Rejects as soon as the signal aborts. */
export async function connectGatewayCronJobRpc(
  endpoints: readonly GatewayWebEndpoint[],
  events: GatewayWebEvents,
  signal: AbortSignal,
  runListProgram: string,
): Promise<GatewayCronJobRpc> {
  let failure: unknown;
  for (const endpoint of endpoints) {
    for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
      const client = new GatewayWebClient(endpoint, events);
      const onAbort = () => client.disconnect();
      signal.addEventListener('abort', onAbort, { once: true });
      try {
        signal.throwIfAborted();
        await client.connect();
        return new GatewayCronJobRpc(client, runListProgram);
      } catch (error) {
        signal.throwIfAborted();
        failure = error;
        client.disconnect();
      } finally {
        signal.removeEventListener('abort', onAbort);
      }
      if (attempt < ATTEMPTS) await delay(RETRY_DELAY_MS, signal);
    }
  }
  throw failure ?? new FrameworkError('Gateway cron RPC 连接失败', 'CONNECT_FAILED');
}

/** A gateway push about a job run. */
export interface GatewayCronPush {
  jobId: string;
  jobName?: string;
  /** Falls back to the job id if the push has no run id. */
  runId: string;
  /** The conversation in which the job ran. */
  sessionId?: string;
  content: string;
  /** True for the push that announces the start of a run. */
  isPlaceholder: boolean;
  status?: string;
  /** The user has stopped the run. The gateway doesn't tell. */
  isStopped?: true;
  consumedPoints?: number;
  /** Files delivered by the run. */
  files: FileBlock[];
}

export function parseGatewayCronPush({ event, payload }: GatewayEvent): GatewayCronPush | undefined {
  const { cron } = payload;
  if ((event !== 'chat.final' && event !== 'chat.file') || !isFields(cron)) return undefined;
  const jobId = idOf(cron.job_id);
  if (!jobId) return undefined;
  return {
    jobId,
    jobName: idOf(cron.job_name),
    runId: idOf(cron.run_id) ?? jobId,
    sessionId: textOf(cron.exec_session_id) ?? textOf(payload.session_id),
    content: textOf(payload.content) ?? '',
    isPlaceholder: cron.is_placeholder === true,
    status: textOf(cron.status),
    consumedPoints: pointsOf(cron.consumed_points),
    files: itemsOf(payload.files).flatMap((entry) => mapChatFileEntry(entry) ?? []),
  };
}
