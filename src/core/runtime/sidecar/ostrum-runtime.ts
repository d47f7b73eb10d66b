/*
 * Prepares the environment from which the sidecar gets started, then queries and stops it over a
 * pipe. Every call to it ends in #request, which adds the service token and opens a new connection
 * through requestOverPipe. Two paths lead there: control requests turn a failure into undefined,
 * while business requests throw if files are missing or the status isn't 0. Only the options are
 * kept between calls, so the sidecar's state and pid are asked for anew each time.
 */
import { createHash } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Log } from '#core/base';
import { MEMORY_BRIDGE, MEMORY_CORE, MEMORY_MCP_SERVER, MEMORY_SERVICE } from '#shared/agent/agent-files';
import { MEMORY_EMBED_MODEL, MEMORY_LLM_MODEL } from '#shared/agent/protocol';
import { delay } from '#shared/lib/async';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import type { Platform } from '#shell';
import { isFile } from '../process/integrity.ts';
import { requestOverPipe } from './pipe-request.ts';

/**
 * Applies to each control request of a shutdown separately. With the default exit wait, a slow
 * shutdown can thus take about 1.5 + 1.5 + 5 = 8 seconds.
 */
const CONTROL_REQUEST_TIMEOUT_MS = 1500;
const DEFAULT_SHUTDOWN_TIMEOUT_MS = 5000;
const PROCESS_EXIT_POLL_MS = 10;
/**
 * The reply must name exactly these two fields, in either order.
 */
const SUMMARY_FIELDS = ['summary', 'update_time'];

export interface OstrumRuntimeOptions {
  resourcesDir: string;
  /** The user's data directory. */
  dataDir: string;
  pipePath: string;
  serviceToken: string;
  userId: string;
  /** Base URL for the sidecar's model calls. */
  modelProxyBase: string;
  /**
   * Finding the installed files needs only executable; isAlive serves the wait for the process to
   * exit.
   */
  platform: Pick<Platform, 'executable' | 'isAlive'>;
  log: Pick<Log, 'info' | 'warn'>;
}

export interface GlobalMemorySummary {
  userId: string;
  /** Empty if there are no memories yet. */
  summaryMarkdown: string;
  /**
   * Hex SHA-256 of summaryMarkdown, so two loads with the same text give the same hash. An empty
   * summary gets a hash too.
   */
  sourceHash: string;
  generatedAtMs: number;
}

/**
 * Both members are optional because the reply comes from another process. A missing status counts
 * as a failure, since callers compare it strictly with 0.
 */
interface ReplyFrame {
  status?: number;
  result?: unknown;
}

/** Client for the memory sidecar. The agent starts the sidecar; the core reads from it and shuts it down gracefully. */
export class OstrumRuntime {
  readonly #options: OstrumRuntimeOptions;

  constructor(options: OstrumRuntimeOptions) {
    this.#options = options;
  }

  /**
   * Only computes the path. The directory itself is created by ensureConfig.
   */
  get memoryDir(): string {
    return join(this.#options.dataDir, 'ostrum');
  }

  /** Whether all of the sidecar's files are installed. */
  probe(): Promise<boolean> {
    const { resourcesDir, platform } = this.#options;
    return isMemoryInstalled(resourcesDir, platform);
  }

  /**
   * Creates nothing while the sidecar's files are missing. Repeated calls do no harm, because a
   * recursive mkdir accepts an existing directory.
   */
  async ensureConfig(): Promise<void> {
    if (!(await this.probe())) return;
    await mkdir(this.memoryDir, { recursive: true });
    this.#options.log.info('ostrum: 数据目录已就绪');
  }

  /** Environment variables that the agent needs to start the sidecar. The token is passed separately. */
  async environment(): Promise<Record<string, string>> {
    // Without the installed files the agent gets no memory variables at all, rather than paths
    // that lead nowhere.
    if (!(await this.probe())) return {};
    const { resourcesDir, pipePath, userId, modelProxyBase, platform } = this.#options;
    // This file is optional, unlike those that probe looks for, so its path is passed on only if
    // it exists.
    const config = join(resourcesDir, 'ostrum/config/config.json');
    // The owner pid is that of the process running this code, not the agent's. It is made a
    // string, like every value here, because environment variables hold text.
    return {
      OSTM_TAMSELDEVU_ENABLED: '1',
      OSTM_TAMSELDEVU_USER_ID: userId,
      OSTM_TAMSELDEVU_BRIDGE: join(resourcesDir, MEMORY_BRIDGE),
      OSTM_TAMSELDEVU_CONFIG: (await isFile(config)) ? config : '',
      OSTM_TAMSELDEVU_TRANSPORT: 'service',
      OSTM_TAMSELDEVU_DATA_DIR: this.memoryDir,
      OSTM_TAMSELDEVU_STATUS_FILE: join(this.memoryDir, '.pelvoruntime'),
      OSTM_SERVICE_CWD: this.memoryDir,
      OSTM_SERVICE_PIPE: pipePath,
      OSTM_SERVICE_AUTOSTART: '1',
      OSTM_SERVICE_OWNER_PID: String(process.pid),
      OSTM_SERVICE_ALLOW_EXTERNAL: '1',
      OSTM_SERVICE_EXE: join(resourcesDir, platform.executable(MEMORY_SERVICE)),
      OSTM_MODEL_PROXY_BASE: modelProxyBase,
      OSTM_TAMSELDEVU_LLM_MODEL: MEMORY_LLM_MODEL,
      OSTM_TAMSELDEVU_EMBED_MODEL: MEMORY_EMBED_MODEL,
      OSTM_MCP_EXE: join(resourcesDir, platform.executable(MEMORY_MCP_SERVER)),
      OSTM_TAMSELDEVU_REQUEST_FIELDS_JSON: '{"project_id":"default"}',
      EXTENSION_DIRS: join(resourcesDir, 'ostrum/extension'),
      MEMORY_MODE: 'cloud',
    };
  }

  /**
   * An unreachable or silent sidecar gives false instead of an exception, because the control path
   * drops the error. A reply with status 0 but another state gives false as well.
   */
  async healthCheck(timeoutMs = 3000): Promise<boolean> {
    const reply = await this.#controlRequest('health', timeoutMs);
    return reply?.status === 0 && fieldsOf(reply.result).state === 'RUNNING';
  }

  async globalMemoryLoad(
    { userId, traceId, signal }: { userId: string; traceId: string; signal?: AbortSignal },
    timeoutMs = 15_000,
  ): Promise<GlobalMemorySummary> {
    // Checked before anything is sent: this client serves the one user in its options. The
    // separate test for an empty id refuses it even if the configured id were empty too.
    if (!userId || userId !== this.#options.userId) throw new Error('Ostrum 全局记忆请求与当前用户作用域不匹配');
    const result = await this.#businessRequest('global_summary_fetch', { userId, traceId }, timeoutMs, signal);
    const summaryMarkdown = readSummary(fieldsOf(result), userId);
    // The time is that of this load, not the update_time that the sidecar keeps for the summary.
    return { userId, summaryMarkdown, sourceHash: memoryContentHash(summaryMarkdown), generatedAtMs: Date.now() };
  }

  /** Returns false if the sidecar didn't stop. It is then killed with the agent's process tree. */
  async shutdown(timeoutMs = DEFAULT_SHUTDOWN_TIMEOUT_MS): Promise<boolean> {
    if (!(await this.probe())) return true;
    const health = await this.#controlRequest('health', CONTROL_REQUEST_TIMEOUT_MS);
    // Without a reply there is nothing to ask for a stop and no pid to wait for.
    if (!health) return true;
    // The pid has to be read before the shutdown request, since a sidecar that is stopping may no
    // longer answer.
    const { pid, state } = fieldsOf(health.result);
    // In any other state no request is sent, but the exit of the process is still awaited below.
    if (state === 'RUNNING') {
      this.#options.log.info('[dovrin] 正常停止 Ostrum Sidecar…');
      const reply = await this.#controlRequest('shutdown', CONTROL_REQUEST_TIMEOUT_MS);
      // Acceptance takes both status 0 and a literal true. A lost reply leaves reply undefined and
      // so counts as a refusal.
      if (reply?.status !== 0 || fieldsOf(reply.result).shutdown !== true) {
        this.#options.log.warn('ostrum: Sidecar 拒绝正常关闭请求');
        return false;
      }
    }
    // Without a positive numeric pid the exit can't be watched, so the shutdown counts as done.
    return typeof pid === 'number' && pid > 0 ? this.#waitForExit(pid, timeoutMs) : true;
  }

  async #waitForExit(pid: number, timeoutMs: number): Promise<boolean> {
    const { platform, log } = this.#options;
    // Looks every 10 ms, so at most about 500 times in the default 5000 ms. With a timeout of 0
    // the body never runs and the result is false.
    for (const deadline = Date.now() + timeoutMs; Date.now() < deadline; await delay(PROCESS_EXIT_POLL_MS)) {
      if (!platform.isAlive(pid)) return true;
    }
    log.warn(`ostrum: Sidecar 正常关闭超时 (pid=${pid})`);
    return false;
  }

  /**
   * Connection errors, timeouts and undecodable replies all become undefined, so callers can't
   * tell them apart.
   */
  async #controlRequest(operation: string, timeoutMs: number): Promise<ReplyFrame | undefined> {
    return this.#request(operation, {}, timeoutMs).catch(() => undefined);
  }

  async #businessRequest(operation: string, request: object, timeoutMs: number, signal?: AbortSignal) {
    // Looking for the files first gives a clear error where a failed connection would say little.
    if (!(await this.probe())) throw new Error('Ostrum 资源不可用');
    const { status, result } = await this.#request(operation, request, timeoutMs, signal);
    if (status !== 0) throw new Error(`Ostrum ${operation} failed: status=${status ?? 'missing'}`);
    return result;
  }

  async #request(operation: string, request: object, timeoutMs: number, signal?: AbortSignal): Promise<ReplyFrame> {
    const { pipePath, serviceToken: token } = this.#options;
    // Each request has its own connection, so each frame has to carry the token.
    const frame = { token, operation, request };
    return fieldsOf(await requestOverPipe({ pipePath, title: `Ostrum ${operation}`, frame, timeoutMs, signal }));
  }
}

export async function isMemoryInstalled(
  resourcesDir: string,
  platform: Pick<Platform, 'executable'>,
): Promise<boolean> {
  const files = [
    MEMORY_CORE,
    MEMORY_BRIDGE,
    platform.executable(MEMORY_SERVICE),
    platform.executable(MEMORY_MCP_SERVER),
  ];
  // A single missing file makes the whole result false. The checks run in parallel.
  return (await Promise.all(files.map((file) => isFile(join(resourcesDir, file))))).every(Boolean);
}

export function memoryContentHash(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

/** Returns this user's summary, or an empty string if there is none. Throws on any other result. */
function readSummary({ table, uid, rows, rowCount, fieldCount, fields }: Fields, userId: string) {
  // The length check together with the search for both names rules out extra and repeated fields.
  // One row with rowCount 1 and fields ["update_time", "summary"] passes; the same row with
  // rowCount 2 doesn't.
  const isExpected =
    table === 'memory_global_summary' &&
    uid === userId &&
    Array.isArray(rows) &&
    rows.length <= 1 &&
    rowCount === rows.length &&
    fieldCount === 2 &&
    Array.isArray(fields) &&
    fields.length === 2 &&
    SUMMARY_FIELDS.every((field) => fields.includes(field));
  if (!isExpected) throw new Error('Ostrum global_summary_fetch 返回的用户/表/结果结构不匹配');
  // Comes after the shape check, so "no memories yet" is believed only from a reply for the right
  // table and user.
  if (rows.length === 0) return '';
  const { summary } = fieldsOf(rows[0]);
  if (typeof summary !== 'string') throw new Error('Ostrum global_summary_fetch 缺少有效 summary');
  return summary;
}
