import type { Log, Logger } from '#core/app';
import type { FrameworkRegistry, FrameworkService } from '#core/frameworks';
import type { WorkspaceService } from '#core/workspaces';
import type { AccessZone } from '#shared/account';
import type { AreaHandlers } from '#shared/bridge/contract';
import { errorMessage } from '#shared/errors';
import type { Platform } from '#shell';
import { auditOperation } from './bridge/audit-operation.ts';
import type { UiPrefs } from './window/ui-prefs.ts';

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

export interface WorkspaceHandlersDeps {
  workspaces: WorkspaceService;
  log: Log;
}

export function createWorkspaceHandlers({ workspaces, log }: WorkspaceHandlersDeps): AreaHandlers<'workspaces'> {
  return {
    list: () => workspaces.list(),
    create: (name, hostPath) =>
      auditOperation(log, { event: 'workspace.create' }, () => workspaces.create(name, hostPath)),
    createDefault: () => workspaces.createDefaultTaskWorkspace(),
    remove: (id) =>
      auditOperation(log, { event: 'workspace.remove', target: { type: 'workspace', id } }, () => workspaces.remove(id)),
    pathExists: (id) => workspaces.pathExists(id),
    ensureHostDir: (id) => workspaces.ensureHostDir(id),
  };
}

export interface FilesHandlersDeps {
  platform: Platform;
  prefs: UiPrefs;
}

export function createFilesHandlers({ platform, prefs }: FilesHandlersDeps): AreaHandlers<'files'> {
  return {
    async selectDirectory(startPath) {
      const picked = await platform.selectDirectory(startPath ?? (await prefs.getLastDirectory()));
      if (picked) await prefs.setLastDirectory(picked);
      return picked;
    },
    openPath: (path) => platform.openPath(path),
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
