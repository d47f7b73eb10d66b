import type { Platform } from '#shell';

/** The programs that a workspace's terminal and review run. */
export interface ProvidedTools {
  getGit(): string;
  /** Folders that every terminal finds its commands in, beside the user's own. */
  getProvidedDirs(): string[];
}

/** What the user has installed himself. */
export function installedTools({ executable }: Pick<Platform, 'executable'>): ProvidedTools {
  return { getGit: () => executable('git'), getProvidedDirs: () => [] };
}
