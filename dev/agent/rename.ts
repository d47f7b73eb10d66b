import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorCode } from '#shared/lib/errors';

const WAITS_MS = [10, 20, 40, 80, 160, 320];

/** Renames with retries, because Windows refuses while another process has the source or the target open. */
export function renameWhenFree(from: string, to: string): void {
  for (const waitMs of WAITS_MS) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!['EBUSY', 'EPERM', 'EACCES'].includes(errorCode(error) ?? '')) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, waitMs);
    }
  }
  renameSync(from, to);
}

/** Writes the file as a whole, so that a killed agent leaves the old content or the new one. Creates its folder. */
export function replaceFile(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.tmp`, text);
  renameWhenFree(`${path}.tmp`, path);
}
