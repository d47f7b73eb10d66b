import type { Platform, ProcessEntry } from '#shell';
import type { Log } from '../log/logger.ts';
import { formatError } from '../log/masks.ts';

/** Programs that the core starts, directly or through the agent. */
const QUIT_REAP_IMAGE_NAMES = ['rezuvevoviz', 'ostrum_memory_service', 'ostrum_mcp_server'];

export interface ReapDeps {
  platform: Pick<Platform, 'kind' | 'executable' | 'listProcesses' | 'killTree'>;
  log: Pick<Log, 'info' | 'warn'>;
  /** Folders that only this instance uses: the data directory and, if it isn't shared, the installation. */
  ownFolders: string[];
}

/** Kills this run's remaining child processes. Never throws. */
export async function reapOwnedChildren({ platform, log, ownFolders }: ReapDeps): Promise<void> {
  try {
    const processes = await platform.listProcesses(...QUIT_REAP_IMAGE_NAMES.map(platform.executable));
    const victims = processes.filter((entry) => shouldReapOnQuit(entry, process.pid, ownFolders, platform.kind));
    if (victims.length === 0) return;
    log.info(`退出收割残留进程 ${victims.length} 个: ${victims.map(({ pid }) => pid).join(',')}`);
    await Promise.all(victims.map(({ pid }) => platform.killTree(pid)));
  } catch (error) {
    log.warn(`退出收割残留进程失败（忽略）: ${formatError(error)}`);
  }
}

/**
 * A matching name isn't enough: the user may have started the same program, or another build of the
 * application may be running.
 */
export function shouldReapOnQuit(
  entry: ProcessEntry,
  selfPid: number,
  ownFolders: string[],
  kind: Platform['kind'],
): boolean {
  if (entry.pid <= 0 || entry.pid === selfPid) return false;
  if (entry.ppid === selfPid) return true;
  const plain = (text: string) => (kind === 'windows' ? text.replaceAll('\\', '/').toLowerCase() : text);
  const used = plain(`${entry.exe} ${entry.cmd}`);
  return ownFolders.some((folder) => referencesFolder(used, plain(folder)));
}

/** Matches whole path segments: "/data/appDebug/x" does not match the folder "/data/app". */
function referencesFolder(text: string, folder: string): boolean {
  const path = folder.replace(/\/+$/, '');
  if (!path) return false;
  return text
    .split(path)
    .slice(1)
    .some((rest) => /^(?:$|[/"'\s])/.test(rest));
}
