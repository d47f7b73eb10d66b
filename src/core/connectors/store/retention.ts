/*
 * Deletes version folders of one connector that are old enough, not kept by the caller and still
 * verify as its packages. Whatever fails one of these tests is skipped without an error.
 */
import { lstat, readdir } from 'node:fs/promises';
import { resolve } from 'node:path';
import { removePath } from '#core/base';
import { validConnectorId } from '#shared/connectors/ids';
import { refuse } from '../errors.ts';
import { lstatIfPresent } from '../package/files.ts';
import { readPackageV2Descriptor } from '../package/read.ts';
import type { Verification } from '../package/release.ts';

/**
 * Matches the names that preparePackageV2 gives: the version, two hyphens and 20 hex digits of the
 * digest.
 */
const VERSION_FOLDER = /^\d+\.\d+\.\d+(?:-[\dA-Za-z.-]+)?(?:\+[\dA-Za-z.-]+)?--[\da-f]{20}$/;
const MIN_AGE_MS = 24 * 60 * 60 * 1000;

interface RetentionOptions {
  packagesRoot: string;
  id: string;
  /**
   * Folder paths, not bare names: they are resolved and compared with the full path of each
   * version.
   */
  keep: string[];
  now?: number;
  minAgeMs?: number;
  verification: Verification;
}

/** Removes old versions and returns their number. A folder that doesn't verify may not be ours, so it stays. */
export async function collectConnectorVersions(options: RetentionOptions): Promise<number> {
  const { packagesRoot, id, now = Date.now(), minAgeMs = MIN_AGE_MS, verification } = options;
  if (!validConnectorId(id)) refuse('连接器回收身份无效');
  const versions = resolve(packagesRoot, id, 'versions');
  if (!(await lstatIfPresent(versions))?.isDirectory()) return 0;
  const kept = new Set(options.keep.map((folder) => resolve(folder)));
  let removed = 0;
  for (const name of await readdir(versions)) {
    const folder = resolve(versions, name);
    if (!VERSION_FOLDER.test(name) || kept.has(folder)) continue;
    try {
      const stats = await lstat(folder);
      // With the default age of 24 hours, a folder modified 25 hours ago may go and one modified
      // 23 hours ago stays.
      if (!stats.isDirectory() || stats.mtimeMs > now - minAgeMs) continue;
      await readPackageV2Descriptor(folder, id, verification);
      await removePath(folder);
      removed += 1;
    } catch {
      // One folder must not stop the others from being collected.
    }
  }
  return removed;
}
