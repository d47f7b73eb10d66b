import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Feature, type UserScope, formatError } from '#core/base';
import type { BridgeHandlers } from '#shared/bridge/contract';
import { CONNECTORS_BASE_DIR, LEGACY_CONNECTORS_DIR } from '#shared/connectors/folders';
import { withTimeout } from '#shared/lib/async';
import { throwReadable } from './errors.ts';
import type { ConnectorServices, ConnectorsDeps } from './load-manager.ts';

/** A connector's status check can hang for minutes, and the window waits for the user to be entered. */
const ENTER_RESYNC_WAIT_MS = 5000;

export interface Connectors extends Feature {
  handlers: Pick<BridgeHandlers, 'connectors'>;
  /** Restores the connectors' skills and commands. Never rejects. */
  resyncSkills(): Promise<void>;
  /** Keeps a skill that the user deleted from being restored. Never rejects. */
  noteSkillUninstalled(name: string): Promise<void>;
}

/** The manager and everything behind it load on first use. */
export function createConnectors(deps: ConnectorsDeps): Connectors {
  const { dataDir, log } = deps;
  let user: UserScope | undefined;
  let loaded: ConnectorServices | undefined;

  async function use<T>(run: (services: ConnectorServices) => Promise<T>): Promise<T> {
    const caller = user;
    if (!loaded) {
      const { loadManager } = await import('./load-manager.ts');
      loaded ??= loadManager(deps, () => user);
      if (user !== caller) throw new Error('登录会话已结束，请重新操作');
    }
    return run(loaded).catch(throwReadable);
  }
  const logged = (what: string) => (error: unknown) => log.warn(`[connectors] ${what}: ${formatError(error)}`);
  const resyncSkills = () => use(({ manager }) => manager.resyncSkills()).catch(logged('技能恢复未完成'));
  const invalidateSession = () => loaded?.manager.invalidateSession();

  async function enter(scope: UserScope): Promise<void> {
    user = scope;
    const folders = [join(scope.root, CONNECTORS_BASE_DIR, 'registry.json'), join(dataDir, LEGACY_CONNECTORS_DIR)];
    if (folders.some(existsSync)) await withTimeout(resyncSkills(), ENTER_RESYNC_WAIT_MS, () => undefined);
  }
  async function leave(): Promise<void> {
    user = undefined;
    invalidateSession();
  }

  return {
    handlers: {
      connectors: {
        definitions: () => use(({ manager }) => manager.definitions()),
        list: () => use(({ manager }) => manager.list()),
        install: (id, options) => use(({ manager }) => manager.install(id, options)),
        login: (id, credential) => use(({ manager }) => manager.login(id, credential)),
        unbind: (id) => use(({ manager }) => manager.unbind(id)),
        setEnabled: (id, enabled) => use(({ manager }) => manager.setEnabled(id, enabled)),
        cancel: (id) => use(({ manager }) => manager.cancel(id)),
        loadDirectory: () => use(({ loadDirectory }) => loadDirectory()),
      },
    },
    userAreas: [{ enter, leave }],
    invalidateSession,
    dispose: leave,
    resyncSkills,
    noteSkillUninstalled: (name) =>
      use(({ manager }) => manager.noteSkillUninstalled(name)).catch(logged('技能删除记录失败')),
  };
}
