import { existsSync } from 'node:fs';
import { mkdir, readdir, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { NEW_FOLDER_WAITS_MS, retryBusy } from '#core/base';
import type { Platform, RuntimeLayout } from '#shell';
import { isFile } from '../process/integrity.ts';
import { forceRemoveDir } from './force-remove.ts';

export interface UnpackOptions {
  archive: string;
  /** Replaced only after the new copy is fully unpacked. */
  folder: string;
  layout: RuntimeLayout<string>;
  platform: Pick<Platform, 'unpack'>;
  signal: AbortSignal;
}

/** A failure keeps the old copy whole. */
export async function extractAndReplace({ archive, folder, layout, platform, signal }: UnpackOptions): Promise<void> {
  const parent = dirname(folder);
  const prefix = `.${basename(folder)}.staging-`;
  const staging = join(parent, `${prefix}${process.pid}-${Date.now()}`);
  const old = `${staging}-old`;
  // Remove what a core that was killed while unpacking has left, and old copies that were still in use.
  for (const name of await readdir(parent).catch(() => [])) {
    if (name.startsWith(prefix)) await forceRemoveDir(join(parent, name)).catch(() => undefined);
  }
  try {
    await mkdir(staging, { recursive: true });
    await platform.unpack(archive, staging, layout.outerFolders, signal);
    if (!(await hasRequiredFiles(staging, layout))) throw new Error(`运行时归档内容不完整: ${archive}`);
    // Moved before it is deleted, because Windows would delete only half of a copy that a program still runs from.
    if (existsSync(folder)) await retryBusy(() => rename(folder, old));
    await retryBusy(() => rename(staging, folder), NEW_FOLDER_WAITS_MS).catch(async (error: unknown) => {
      await rename(old, folder).catch(() => undefined);
      throw error;
    });
  } finally {
    for (const left of [staging, old]) await forceRemoveDir(left).catch(() => undefined);
  }
}

export async function hasRequiredFiles(folder: string, { required }: RuntimeLayout<string>): Promise<boolean> {
  return (await Promise.all(required.map((file) => isFile(join(folder, file))))).every(Boolean);
}
