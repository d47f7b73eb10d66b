import { basename } from 'node:path';
import type { Platform, ProcessEntry } from '#shell';
import type { Log } from '../log/logger.ts';
import { formatError } from '../log/masks.ts';

/** Programs that the core starts, directly or through the agent. */
const QUIT_REAP_IMAGE_NAMES = ['rezuvevoviz', 'ostrum_memory_service', 'ostrum_mcp_server', 'python', 'node'];

const DOVRIN_DESKTOP_COMMAND_RE = /\s--desktop-run-(?:agent|gateway)\b/;
const PIP_INSTALL_COMMAND_RE = /\bpip[\d.]*(?:\.exe)?"?\s(?:.*\s)?install\b/i;
const NPM_CLI_COMMAND_RE = /\bnpm-cli\.js\b/i;

export interface ReapDeps {
  platform: Pick<Platform, 'kind' | 'executable' | 'listProcesses' | 'killTree' | 'reapSoftdeleteHolders'>;
  log: Pick<Log, 'info' | 'warn'>;
  dataDir: string;
  resourcesDir: string;
  /** Undefined when running from source. */
  installDir?: string;
}

/** What tells this instance's processes from others. */
export interface ReapScope extends Pick<ReapDeps, 'dataDir' | 'resourcesDir'> {
  kind: Platform['kind'];
  selfPid: number;
  selfExe: string;
}

/** Kills this run's remaining child processes. Never throws. */
export async function reapOwnedChildren({ platform, log, dataDir, resourcesDir, installDir }: ReapDeps): Promise<void> {
  try {
    // A release on Windows has a program of its own, which also plays Node.
    const names = [...QUIT_REAP_IMAGE_NAMES.map(platform.executable), basename(process.execPath)];
    const processes = await platform.listProcesses(...names);
    const scope = { dataDir, resourcesDir, kind: platform.kind, selfPid: process.pid, selfExe: process.execPath };
    const victims = quitReapVictimPids(processes, scope);
    if (victims.length > 0) log.info(`退出收割残留进程 ${victims.length} 个: ${victims.join(',')}`);
    await Promise.all(victims.map((pid) => platform.killTree(pid)));
  } catch (error) {
    log.warn(`退出收割残留进程失败（忽略）: ${formatError(error)}`);
  }
  const output = installDir && (await platform.reapSoftdeleteHolders?.(installDir));
  if (output) log.info(`软删除占用清理: ${output}`);
}

/**
 * A matching name isn't enough: the user may have started the same program, or another instance of the application may
 * be running.
 */
export function quitReapVictimPids(processes: ProcessEntry[], scope: ReapScope): number[] {
  const { selfPid, kind } = scope;
  const plain = (text: string) => (kind === 'windows' ? text.replaceAll('\\', '/').toLowerCase() : text);
  const byPid = new Map(processes.map((entry) => [entry.pid, entry]));

  const hasOtherCore = (entry: ProcessEntry): boolean => {
    // Reused process ids can form a cycle.
    const seen = new Set([selfPid]);
    for (let parent = byPid.get(entry.ppid); parent && !seen.has(parent.pid); parent = byPid.get(parent.ppid)) {
      if (plain(parent.exe) === plain(scope.selfExe)) return true;
      seen.add(parent.pid);
    }
    return false;
  };

  const shouldReapOnQuit = (entry: ProcessEntry): boolean => {
    if (entry.pid <= 0 || entry.pid === selfPid) return false;
    if (entry.ppid === selfPid) return true;
    if (!isAgentWork(plain(entry.exe), entry.cmd)) return false;
    const used = plain(`${entry.exe} ${entry.cmd}`);
    if (referencesFolder(used, plain(scope.dataDir))) return true;
    // Instances with different data directories share the installation.
    return referencesFolder(used, plain(scope.resourcesDir)) && !hasOtherCore(entry);
  };
  return processes.filter(shouldReapOnQuit).map(({ pid }) => pid);
}

/** Python and Node also run the user's own programs, so they count only as the agent or as a package install. */
function isAgentWork(exe: string, cmd: string): boolean {
  const name = /([^/]*?)(?:\.exe)?$/.exec(exe)?.[1] ?? '';
  if (name === 'python') return DOVRIN_DESKTOP_COMMAND_RE.test(cmd) || PIP_INSTALL_COMMAND_RE.test(cmd);
  return name === 'node' ? NPM_CLI_COMMAND_RE.test(cmd) : QUIT_REAP_IMAGE_NAMES.includes(name);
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
