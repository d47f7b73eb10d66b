import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { retryBusy, retryBusySync } from '#core/base';

const RENAME_WAITS_MS = [20, 40, 80, 160, 320];

/** Synchronous, so that nothing comes between a caller's read or session check and the write. For small files. */
export function replaceFile(file: string, data: string | Uint8Array): void {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, data, { mode: 0o600, flag: 'wx' });
    retryBusySync(() => renameSync(temporary, file));
  } finally {
    rmSync(temporary, { force: true });
  }
}

export function atomicJson(file: string, value: unknown): void {
  replaceFile(file, JSON.stringify(value));
}

export function publishDirectory(staged: string, target: string, { signal }: { signal?: AbortSignal }): Promise<void> {
  return retryBusy(async () => {
    signal?.throwIfAborted();
    await rename(staged, target);
  }, RENAME_WAITS_MS);
}

export function renameDirectory(source: string, target: string): Promise<void> {
  return publishDirectory(source, target, {});
}
