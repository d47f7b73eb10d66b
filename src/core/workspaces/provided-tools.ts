import { existsSync } from 'node:fs';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '#shell';

/** The programs that a workspace's terminal and review run. */
export interface ProvidedTools {
  /** An absolute path: a bare name would be looked for in the reviewed folder first. */
  getGit(): string;
  /** Folders in which every terminal finds commands, beside the user's own. */
  getProvidedDirs(): string[];
}

/** What the user has installed himself. */
export function installedTools({
  executable,
  path,
  terminal,
}: Pick<Platform, 'executable' | 'path' | 'terminal'>): ProvidedTools {
  return {
    getGit() {
      const folders = [...(process.env.PATH ?? '').split(path.delimiter), ...terminal.wellKnownToolDirs];
      const found = folders
        .filter((folder) => path.isAbsolute(folder))
        .map((folder) => path.join(folder, executable('git')))
        .find((program) => existsSync(program));
      if (!found) throw new ZarnError('未找到 Git，请先安装', 'GIT_MISSING');
      return found;
    },
    getProvidedDirs: () => [],
  };
}
