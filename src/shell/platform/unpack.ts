import type { Platform } from '../platform.ts';
import { toolOutput } from './run-tool.ts';

/** On both platforms, tar detects the archive format. */
export function unpackWith(tar: string): Platform['unpack'] {
  return async (archive, folder, outerFolders, signal) => {
    await toolOutput(tar, ['-xf', archive, `--strip-components=${outerFolders}`, '-C', folder], { signal });
  };
}
