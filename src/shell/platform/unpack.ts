import { resolve } from 'node:path';
import type { Platform } from '../platform.ts';
import { toolOutput } from './run-tool.ts';

/** On both platforms, tar detects the archive format. `locate` returns the archive's path as seen from the folder. */
export function unpackWith(
  tar: string,
  locate = (_folder: string, archive: string): string => archive,
): Platform['unpack'] {
  return async (archive, folder, outerFolders, signal) => {
    const args = ['-xf', locate(folder, resolve(archive)), `--strip-components=${outerFolders}`];
    await toolOutput(tar, args, { cwd: folder, signal });
  };
}
