import type { Logger } from '#core/app';
import type { FrameworkRegistry, FrameworkService } from '#core/frameworks';
import type { AccessZone } from '#shared/account';
import type { AreaHandlers } from '#shared/bridge/contract';
import { errorMessage } from '#shared/errors';
import type { Platform } from '#shell';

export interface AppHandlersDeps {
  version: string;
  platform: Platform;
  accessZone: { getAccessZone(): AccessZone; setAccessZone(zone: AccessZone): Promise<void> };
  requestQuit(): void;
}

export function createAppHandlers({ version, platform, accessZone, requestQuit }: AppHandlersDeps): AreaHandlers<'app'> {
  return {
    getVersion: () => version,
    getAccessZone: () => accessZone.getAccessZone(),
    async setAccessZone(zone) {
      try {
        await accessZone.setAccessZone(zone);
        return { ok: true };
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
    openExternal: (url) => platform.openExternal(url),
    quit: requestQuit,
  };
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
