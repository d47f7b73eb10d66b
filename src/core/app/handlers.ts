import { statfs } from 'node:fs/promises';
import { APP_DISPLAY_NAME, DATA_DIR_NAME, type Feature, type Logger, directorySize, resultOf } from '#core/base';
import type { UiPrefs } from '#core/desktop';
import type { AccessZone } from '#shared/account/account';
import type { DiskStats } from '#shared/bridge/app';
import type { AreaHandlers } from '#shared/bridge/contract';
import { SerialQueue } from '#shared/lib/async';
import { neutralizeLogText } from '#shared/lib/log-patterns';
import type { Platform } from '#shell';

interface AppDeps {
  appVersion: string;
  log: Logger;
  dataDir: string;
  platform: Pick<Platform, 'openExternal' | 'autoLaunch'>;
  prefs: UiPrefs;
  /** The program and its arguments that launch the application. */
  launch: string[];
  accessZone: { getAccessZone(): AccessZone; setAccessZone(zone: AccessZone): Promise<void> };
  requestQuit(): void;
}

/** The application's own settings, and the renderer's log. */
export function createApp(deps: AppDeps) {
  const { appVersion, log, dataDir, platform, prefs, launch, accessZone, requestQuit } = deps;
  const autoLaunch = { id: DATA_DIR_NAME, name: APP_DISPLAY_NAME, launch };
  // Serialized so that the last of several quick toggles wins.
  const autoLaunchChanges = new SerialQueue();
  return {
    handlers: {
      log: createLogHandlers(log),
      app: {
        getVersion: () => appVersion,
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
      },
    },
  } satisfies Feature;
}

async function readDiskStats(dataDir: string): Promise<DiskStats> {
  const [usedBytes, { bavail, bsize }] = await Promise.all([directorySize(dataDir), statfs(dataDir)]);
  return { usedBytes, freeBytes: bavail * bsize };
}

function createLogHandlers(log: Logger): AreaHandlers<'log'> {
  return {
    write(level, text) {
      const write = level === 'error' ? log.error : level === 'warn' ? log.warn : log.info;
      // Secrets are masked first, because an escaped or truncated one would not be recognized.
      write.call(log, neutralizeLogText(log.mask(String(text))));
    },
  };
}
