import { posix } from 'node:path';
import type { OfficeTools } from '../office.ts';
import { isAlive, killTree } from './processes.ts';

export function createLinuxOfficeTools(env: NodeJS.ProcessEnv): OfficeTools {
  const folders = (env.PATH ?? '').split(':').filter((folder) => posix.isAbsolute(folder));
  return {
    readRegistryText: () => undefined,
    sofficePaths: folders.map((folder) => posix.join(folder, 'soffice')),
    childrenLeadGroups: true,
    killTree,
    isAlive,
  };
}
