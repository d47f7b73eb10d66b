import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Log, type UserArea, type UserScope, formatError } from '#core/base';
import type { AgentLimits, Runtime } from '#core/runtime';
import { type SkillStatus, readSkillStatus } from '#core/skills';
import { CONTROL_HOST_FILE } from '#shared/desktop/control-host';
import { SerialQueue, withTimeout } from '#shared/lib/async';
import type { Platform, Shell } from '#shell';
import type { DesktopAgentService } from './desktop-agent-service.ts';
import { DesktopControlProxy } from './desktop-control-proxy.ts';

const DESKTOP_SKILL = 'pelvodevu-computer-use-win';
const WINDOW_TIMEOUT_MS = 5000;

export interface DesktopControlDeps {
  appDir: string;
  resourcesDir: string;
  /** Undefined when running from source. */
  installDir?: string;
  platform: Platform;
  shell: Pick<Shell, 'window' | 'windowPid'>;
  runtime: Pick<Runtime, 'desktopAccess'> & { limits: Pick<AgentLimits, 'requireNoLimits' | 'onChange'> };
  log: Log;
}

/** The desktop-control host and its tool server. The host follows the signed-in user's skill. */
export function createDesktopControl(deps: DesktopControlDeps) {
  const { appDir, resourcesDir, installDir, platform, shell, runtime, log } = deps;
  const refreshes = new SerialQueue();
  let user: UserScope | undefined;
  let skill: SkillStatus | undefined;
  let service: DesktopAgentService | undefined;

  async function mainWindow() {
    const attempt = <T>(work: Promise<T>) =>
      withTimeout(work, WINDOW_TIMEOUT_MS, () => undefined).catch(() => undefined);
    const pid = shell.windowPid;
    if (!pid) return {};
    const [handle, placement] = await Promise.all([
      platform.windowHandle && attempt(platform.windowHandle(pid)),
      attempt(shell.window.getPlacement()),
    ]);
    return { handle, bounds: placement?.bounds };
  }

  async function createService(): Promise<DesktopAgentService> {
    const { DesktopAgentService } = await import('./desktop-agent-service.ts');
    return new DesktopAgentService(log, {
      skillInstalled: () => skill !== undefined,
      // The host may be run with administrator rights.
      skillHostExe: () => (skill?.isSigned ? join(skill.dir, CONTROL_HOST_FILE) : undefined),
      resourceDirs: installDir ? [resourcesDir] : [join(appDir, 'resources'), resourcesDir],
      pipePath: runtime.desktopAccess.pipePath,
      tempDir: tmpdir(),
      platform,
      mainWindow,
    });
  }

  /** Starts or stops the host to match the skill. Never rejects. */
  function refresh(): Promise<void> {
    return refreshes
      .run(async () => {
        if (user) service ??= await createService();
        skill = user && (await readSkillStatus(user.root, DESKTOP_SKILL));
        await service?.setSkillEnabled(skill?.isEnabled ?? true);
      })
      .catch((error: unknown) => log.warn(`[desktop-agent] 刷新失败: ${formatError(error)}`));
  }

  /**
   * Runs a change of a skill's folder, without the host if it belongs to that skill. On Windows the folder of a running
   * program can't be moved, and afterwards the skill may have another host.
   */
  async function whileUnused<T>(slug: string, change: () => Promise<T>): Promise<T> {
    if (slug !== DESKTOP_SKILL) return change();
    // In the queue, so that a refresh can't start the host again during the change.
    const changed = refreshes.run(async () => {
      await service?.shutdownHost();
      return change();
    });
    return changed.finally(refresh);
  }

  const userArea: UserArea = {
    enter: async (entered) => void (user = entered),
    leave() {
      user = undefined;
      return refresh();
    },
  };

  // A client keeps its token for up to half an hour. A new host doesn't know it.
  runtime.limits.onChange(() => void whileUnused(DESKTOP_SKILL, async () => undefined));

  const server = new DesktopControlProxy({
    logger: log,
    tcp: true,
    configProvider: () => runtime.desktopAccess,
    requireNoLimits: () => runtime.limits.requireNoLimits('电脑操作'),
    mintClientToken: async (ttlMs) => service?.mintClientToken(ttlMs) ?? null,
    stopSession: async () => (await service?.stopSession()) ?? false,
    isHostReady: () => service?.isHostReady() ?? false,
  });

  return { server, userArea, refresh, whileUnused };
}
