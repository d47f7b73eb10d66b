import { existsSync } from 'node:fs';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '#shell';

/** External programs used by the workspace terminal and review. */
export interface ProvidedTools {
  /** Returns an absolute path, because a bare name would be looked up in the reviewed folder first. */
  getGit(): string;
  /** Folders to append to every terminal's PATH. */
  getProvidedDirs(): string[];
}

/** Uses the tools that the user has installed. */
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
