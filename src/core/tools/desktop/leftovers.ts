import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Log } from '#core/base';
import { CONTROL_HOST_FILE } from '#shared/desktop/control-host';
import { errorMessage } from '#shared/lib/errors';
import type { Platform } from '#shell';

/** Ends the hosts whose owner has exited. Never rejects. */
export async function sweepStaleHosts(
  platform: Pick<Platform, 'listProcesses' | 'isAlive'>,
  log: Pick<Log, 'warn'>,
): Promise<void> {
  const hosts = await platform.listProcesses(basename(CONTROL_HOST_FILE)).catch((error: unknown) => {
    log.warn(`[desktop-agent] 枚举遗留宿主失败: ${errorMessage(error)}`);
    return [];
  });
  for (const { pid, cmd } of hosts) {
    const owner = Number(/--owner-pid\s+(\d+)/.exec(cmd)?.[1]);
    if (!(pid > 0) || !owner || owner === process.pid || platform.isAlive(owner)) continue;
    try {
      process.kill(pid, 'SIGKILL');
      log.warn(`[desktop-agent] 已清理 owner 退出的遗留宿主 pid=${pid} owner=${owner}`);
    } catch (error) {
      log.warn(`[desktop-agent] 清理遗留宿主失败 pid=${pid}: ${errorMessage(error)}`);
    }
  }
}

/** Deletes what earlier versions left on the machine. Never rejects. */
export async function cleanupLegacyArtifacts(tempDir: string, appDataDir: string): Promise<void> {
  await Promise.allSettled([
    rm(join(tempDir, 'zarn-da-token')),
    rm(join(tempDir, 'zarn-web-target.json')),
    rm(join(appDataDir, 'Microsoft/Windows/Start Menu/Programs/Startup/zarn-shadow-agent.cmd')),
    rm(join(tempDir, 'zarn-web-profile'), { recursive: true }),
  ]);
}
