/*
 * Puts files and folders in place by rename, so that a reader sees the old state or the complete
 * new one, not a half-written file. Failed renames go through the retry helpers.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { discardPath, retryBusy, retryBusySync } from '#core/base';

/** Synchronous, so that nothing comes between a caller's read or session check and the write. For small files. */
export function replaceFile(file: string, data: string | Uint8Array): void {
  mkdirSync(dirname(file), { recursive: true });
  // The temporary file sits beside the target, because a rename can't cross file systems.
  const temporary = `${file}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, data, { mode: 0o600, flag: 'wx' });
    retryBusySync(() => renameSync(temporary, file));
  } catch (error) {
    void discardPath(temporary);
    throw error;
  }
}

export function atomicJson(file: string, value: unknown): void {
  replaceFile(file, JSON.stringify(value));
}

export function publishDirectory(staged: string, target: string, { signal }: { signal?: AbortSignal }): Promise<void> {
  return retryBusy(async () => {
    // Checked inside the retried callback, so an abort also stops a later attempt.
    signal?.throwIfAborted();
    await rename(staged, target);
  });
}

export function renameDirectory(source: string, target: string): Promise<void> {
  return publishDirectory(source, target, {});
}
