import { randomUUID } from 'node:crypto';
import { lstat, readFile } from 'node:fs/promises';
import { type Log, writeFileAtomic } from '#core/base';
import { memoryContentHash } from '#core/runtime';
import { errorCode, errorMessage } from '#shared/lib/errors';

export interface FusedFileOptions {
  filePath: string;
  maxBytes: number;
  log: Pick<Log, 'error'>;
}

type Replacement = { contentHash: string } & ({ kind: 'unchanged' } | { kind: 'replaced'; contentBytes: number });

/** The local copy of the summary that the cloud has fused. */
export class FusedMemoryFileStore {
  readonly #options: FusedFileOptions;

  constructor(options: FusedFileOptions) {
    this.#options = options;
  }

  /** Returns undefined if there is no copy yet. */
  async readCurrent(): Promise<string | undefined> {
    const { filePath, maxBytes } = this.#options;
    const size = await this.#size();
    if (size === undefined) return undefined;
    if (size > maxBytes) throw new Error(`融合记忆超过上限 ${maxBytes} bytes`);
    return new TextDecoder('utf-8', { fatal: true }).decode(await readFile(filePath));
  }

  async replace(summary: string): Promise<Replacement> {
    const { filePath, maxBytes, log } = this.#options;
    const bytes = Buffer.from(summary);
    if (bytes.length > maxBytes) throw new Error(`融合记忆超过上限 ${maxBytes} bytes`);
    const contentHash = memoryContentHash(summary);
    if (await this.#holds(bytes)) return { kind: 'unchanged', contentHash };
    try {
      await writeFileAtomic(filePath, bytes, {
        mode: 0o600,
        temporarySuffix: `.${process.pid}.${randomUUID()}.tmp`,
      });
    } catch (error) {
      log.error(`[memory-sync] 本地融合文件替换失败 bytes=${bytes.length} error=${errorMessage(error)}`);
      throw error;
    }
    return { kind: 'replaced', contentHash, contentBytes: bytes.length };
  }

  /** A file that is too large or not UTF-8 simply differs, so that it gets repaired. */
  async #holds(bytes: Buffer): Promise<boolean> {
    return (await this.#size()) === bytes.length && bytes.equals(await readFile(this.#options.filePath));
  }

  async #size(): Promise<number | undefined> {
    const found = await lstat(this.#options.filePath).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    if (found && !found.isFile()) throw new Error('融合记忆目标不是普通文件');
    return found?.size;
  }
}
