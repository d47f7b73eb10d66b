/*
 * File helpers that turn failed reads into empty results and put an executable in place only when
 * it is whole. The two synchronous readers hide every error, while the two asynchronous helpers
 * let theirs reach the caller.
 */
import { readFileSync, readdirSync } from 'node:fs';
import { chmod, copyFile, readdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { discardPath, retryBusy } from '#core/base';

/** Returns an empty text for a file that is missing or unreadable. */
export function readOrEmpty(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

export function subFolders(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => name);
  } catch {
    return [];
  }
}

/** The executable's existence means "installed", so it must never be there in part. */
export async function copyExecutable(source: string, target: string): Promise<void> {
  const partial = `${target}.partial`;
  try {
    await copyFile(source, partial);
    await chmod(partial, 0o755);
    // The partial file lies beside the target, so the rename stays on one volume and brings in the
    // finished file, already marked executable, in one step.
    await retryBusy(() => rename(partial, target));
  } finally {
    await discardPath(partial);
  }
}

export async function findFileRecursive(folder: string, name: string): Promise<string | undefined> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    // A folder is searched but never matches by its own name.
    const found = entry.isDirectory() ? await findFileRecursive(path, name) : entry.name === name && path;
    if (found) return found;
  }
  return undefined;
}
