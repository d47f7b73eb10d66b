import { createHash } from 'node:crypto';
import { memoryContentHash } from '#core/runtime';
import { ZarnError } from '#shared/lib/errors';
import { type Fields, isFields } from '#shared/lib/fields';
import { FUSED_GLOBAL_MEMORY_FILE_NAME } from '#shared/mirror/protocol';
import type { MemoryQueryOptions } from '../cloud/client/client.ts';

const KIB = 1024;
/** In UTF-8 bytes. */
export const MEMORY_LIMITS = { localSummary: 256 * KIB, snapshot: 512 * KIB, fusedSummary: 1024 * KIB };

const BLOCKING_CODES = ['INVALID_REQUEST', 'INVALID_PATH'];
const FILE_ERROR_CODES = [...BLOCKING_CODES, 'NOT_FOUND', 'TOO_LARGE', 'IO_ERROR', 'INTERNAL_ERROR'];

export interface MemoryTransport {
  isReady(): boolean;
  sendMemoryQuery(action: string, body: object, options?: MemoryQueryOptions): Promise<{ ans: unknown }>;
  cancelMemoryQueries(reason: string): void;
}

export interface MemoryDevice {
  deviceId: string;
  deviceType: 'windows_pc' | 'selvane_pc';
}

export interface DeviceSummary {
  summaryMarkdown: string;
  sourceHash: string;
  generatedAtMs: number;
  deleted?: boolean;
}

type FusedSummary = { kind: 'found'; summaryMarkdown: string; contentBytes: number } | { kind: 'not-found' };

export class MemoryCloudError extends ZarnError {
  /** The request itself is at fault, so repeating it won't help. */
  readonly blocked: boolean;

  constructor(message: string, code: string, blocked = false) {
    super(message, code);
    this.blocked = blocked;
  }
}

const isSafeMemoryFileName = (name: string) => /^[\w-]+\.md$/.test(name);
export const isSha256Hash = (text: string): boolean => /^[\da-f]{64}$/.test(text);
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

function deviceGlobalSummaryFileName(deviceId: string): string {
  if (!deviceId.trim()) throw new MemoryCloudError('deviceId 为空', 'INVALID_REQUEST', true);
  const digest = createHash('sha256').update(deviceId).digest();
  return `global_summary_device_${digest.subarray(0, 16).toString('base64url')}.md`;
}

/** Writes this device's summary to the user's cloud memory, and reads what the cloud has fused from all devices. */
export class MemoryCloudAdapter {
  readonly #transport: MemoryTransport;
  readonly #device: MemoryDevice;
  readonly #snapshotName: string;

  constructor(transport: MemoryTransport, device: MemoryDevice) {
    this.#transport = transport;
    this.#device = device;
    this.#snapshotName = deviceGlobalSummaryFileName(device.deviceId);
  }

  isReady(): boolean {
    return this.#transport.isReady();
  }

  cancel(reason = 'cancelled'): void {
    this.#transport.cancelMemoryQueries(reason);
  }

  async pushSnapshot(summary: DeviceSummary, options?: MemoryQueryOptions): Promise<void> {
    const { summaryMarkdown, sourceHash, generatedAtMs, deleted } = summary;
    if (!isSha256Hash(sourceHash) || !isCount(generatedAtMs) || (deleted && summaryMarkdown)) {
      throw new MemoryCloudError('设备快照字段校验失败', 'INVALID_REQUEST', true);
    }
    if (Buffer.byteLength(summaryMarkdown) > MEMORY_LIMITS.localSummary) throw tooLarge('Push 摘要超过客户端上限');
    const content = JSON.stringify({
      schemaVersion: 1,
      deviceId: this.#device.deviceId,
      deviceType: this.#device.deviceType,
      generatedAtMs,
      sourceHash,
      contentHash: memoryContentHash(summaryMarkdown),
      summaryMarkdown,
      deleted,
    });
    const bytes = Buffer.byteLength(content);
    if (bytes > MEMORY_LIMITS.snapshot) throw tooLarge('设备快照 JSON 超过客户端上限');
    const { bytesWritten } = await this.#query('MemoryFileWrite', { fileName: this.#snapshotName, content }, options);
    if (bytesWritten !== bytes) throw protocolError('MemoryFileWrite bytesWritten 不匹配');
  }

  async fetchFused(options?: MemoryQueryOptions): Promise<FusedSummary> {
    try {
      const summaryMarkdown = await this.readFile(FUSED_GLOBAL_MEMORY_FILE_NAME, MEMORY_LIMITS.fusedSummary, options);
      return { kind: 'found', summaryMarkdown, contentBytes: Buffer.byteLength(summaryMarkdown) };
    } catch (error) {
      if (error instanceof MemoryCloudError && error.code === 'NOT_FOUND') return { kind: 'not-found' };
      throw error;
    }
  }

  async readFile(fileName: string, maxBytes: number, options?: MemoryQueryOptions): Promise<string> {
    if (!isSafeMemoryFileName(fileName)) throw new MemoryCloudError('MemoryFileRead 文件名非法', 'INVALID_PATH', true);
    const { content, contentBytes } = await this.#query('MemoryFileRead', { fileName }, options);
    if (typeof content !== 'string' || !isCount(contentBytes)) throw protocolError('MemoryFileRead 成功响应字段非法');
    if (Buffer.byteLength(content) !== contentBytes) throw protocolError('MemoryFileRead contentBytes 不匹配');
    if (contentBytes > maxBytes) throw tooLarge('MemoryFileRead 内容超过客户端上限');
    return content;
  }

  async #query(action: string, body: object, options?: MemoryQueryOptions): Promise<Fields> {
    const { ans } = await this.#transport.sendMemoryQuery(action, body, options);
    if (!isFields(ans) || typeof ans.ok !== 'boolean') throw protocolError(`${action} 响应结构非法`);
    if (ans.ok) return ans;
    const code = FILE_ERROR_CODES.find((known) => known === ans.errorCode) ?? 'PROTOCOL_ERROR';
    throw new MemoryCloudError(`${action} 失败: ${code}`, code, BLOCKING_CODES.includes(code));
  }
}

const tooLarge = (message: string) => new MemoryCloudError(message, 'TOO_LARGE', true);
const protocolError = (message: string) => new MemoryCloudError(message, 'PROTOCOL_ERROR');
