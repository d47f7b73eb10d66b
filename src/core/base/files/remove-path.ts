import { rm } from 'node:fs/promises';
import { retryBusy } from './busy.ts';

/**
 * Deletes a file or folder, if it exists. Doesn't use the retries of `rm`, which multiply with each level: it would try
 * for hours to delete an open file that is deep inside.
 */
export function removePath(path: string): Promise<void> {
  return retryBusy(() => rm(path, { recursive: true, force: true }));
}

/** For what is no longer needed. Never rejects, and doesn't wait for a program that holds the file. */
export async function discardPath(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch(() => void removePath(path).catch(() => undefined));
}
