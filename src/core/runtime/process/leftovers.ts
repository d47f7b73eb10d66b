import { type Log, formatError } from '#core/base';
import type { Platform, ProcessEntry } from '#shell';
import { type LaunchOptions, exeForm, resolveLaunchForm } from './launch-form.ts';

/**
 * Kills agent processes orphaned by an earlier core. A process whose parent is a running core belongs to another
 * instance of the same installation and is left alone.
 */
export async function sweepLeftovers(launch: LaunchOptions, platform: Platform, log: Log): Promise<void> {
  const { basename, relative } = platform.path;
  const program = exeForm(launch).command;
  const { entryScript } = resolveLaunchForm(launch);
  const isAgent = ({ exe, cmd }: ProcessEntry) =>
    // An empty relative path means the same file under the platform's path rules.
    (exe !== '' && relative(exe, program) === '') ||
    (entryScript !== undefined && cmd.toLowerCase().includes(entryScript.toLowerCase()));
  try {
    const processes = await platform.listProcesses(
      basename(process.execPath),
      basename(program),
      platform.executable('python'),
    );
    // Windows hides the path of an elevated process, so an entry without one may be a core.
    const cores = processes.filter(({ exe }) => !exe || relative(basename(exe), basename(process.execPath)) === '');
    const leftovers = processes.filter((entry) => isAgent(entry) && !cores.some((core) => core.pid === entry.ppid));
    for (const { pid } of leftovers) {
      log.warn(`[dovrin] 清理上一代残留 dovrin 进程 (pid=${pid})`);
      await platform.killTree(pid);
    }
    if (leftovers.length > 0) log.info(`[dovrin] 残留进程清理完成，共 ${leftovers.length} 个`);
  } catch (error) {
    log.warn(`[dovrin] 残留进程清扫失败（忽略，不影响启动）: ${formatError(error)}`);
  }
}
