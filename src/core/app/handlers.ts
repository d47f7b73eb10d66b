import { statfs } from 'node:fs/promises';
import { type Logger, resultOf, directorySize } from '#core/base';
import type { UiPrefs } from '#core/desktop';
import type { FrameworkRegistry, FrameworkService } from '#core/frameworks';
import type { AppUpdateService } from '#core/updates';
import type { AccessZone } from '#shared/account/account';
import type { DiskStats } from '#shared/bridge/app';
import type { AreaHandlers } from '#shared/bridge/contract';
import { SerialQueue } from '#shared/lib/async';
import type { AutoLaunchEntry, Platform } from '#shell';

export interface AppHandlersDeps {
  version: string;
  dataDir: string;
  platform: Pick<Platform, 'openExternal' | 'autoLaunch'>;
  prefs: UiPrefs;
  autoLaunch: AutoLaunchEntry;
  accessZone: { getAccessZone(): AccessZone; setAccessZone(zone: AccessZone): Promise<void> };
  updates: AppUpdateService;
  requestQuit(): void;
}

export function createAppHandlers(deps: AppHandlersDeps): AreaHandlers<'app'> {
  const { version, dataDir, platform, prefs, autoLaunch, accessZone, updates, requestQuit } = deps;
  // Two quick presses must end with what the second one said.
  const autoLaunchChanges = new SerialQueue();
  return {
    getVersion: () => version,
    getAccessZone: () => accessZone.getAccessZone(),
    setAccessZone: (zone) => resultOf(accessZone.setAccessZone(zone)),
    getDataDir: () => dataDir,
    getDiskStats: () => readDiskStats(dataDir),
    getAutoLaunch: () => platform.autoLaunch.isEnabled(autoLaunch),
    setAutoLaunch: (enabled) =>
      resultOf(autoLaunchChanges.run(() => platform.autoLaunch.setEnabled(autoLaunch, enabled))),
    getTelemetryEnabled: () => prefs.getTelemetryEnabled(),
    setTelemetryEnabled: (enabled) => prefs.setTelemetryEnabled(enabled),
    openExternal: (url) => platform.openExternal(url),
    quit: requestQuit,
    getUpdateState: () => updates.getState(),
    checkUpdate: () => updates.check(true),
    installUpdate: () => updates.install(),
    applyUpdate: () => updates.apply(),
    dismissUpdate: () => updates.dismiss(),
  };
}

async function readDiskStats(dataDir: string): Promise<DiskStats> {
  const [usedBytes, { bavail, bsize }] = await Promise.all([directorySize(dataDir), statfs(dataDir)]);
  return { usedBytes, freeBytes: bavail * bsize };
}

/** A line of the interface's own, cut where nobody would read on. */
const MAX_LINE = 4000;

export function createLogHandlers(log: Logger): AreaHandlers<'log'> {
  return {
    write(level, text) {
      const write = level === 'error' ? log.error : level === 'warn' ? log.warn : log.info;
      write.call(log, `[renderer] ${String(text).slice(0, MAX_LINE)}`);
    },
  };
}

export function createFrameworkHandlers(
  registry: FrameworkRegistry,
  frameworks: FrameworkService,
): AreaHandlers<'framework'> {
  return {
    list: () => registry.list(),
    switch: (id) => frameworks.switchFramework(id),
  };
}
