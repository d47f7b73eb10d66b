import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type Feature, type UserScope, formatError } from '#core/base';
import type { BridgeHandlers } from '#shared/bridge/contract';
import { addConnectorRows } from '#shared/connectors/catalog';
import { CONNECTORS_BASE_DIR, LEGACY_CONNECTORS_DIR } from '#shared/connectors/folders';
import { withTimeout } from '#shared/lib/async';
import { throwReadable } from './errors.ts';
import { readDevSetup } from './legacy/dev-setup.ts';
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
  // The agent's search path lists the connectors' folders, so the rows are needed before it starts.
  addConnectorRows(readDevSetup()?.rows ?? []);
  let user: UserScope | undefined;
  let loaded: ConnectorServices | undefined;

  async function withServices<T>(run: (services: ConnectorServices) => Promise<T>): Promise<T> {
    const caller = user;
    if (!loaded) {
      const { loadManager } = await import('./load-manager.ts');
      loaded ??= loadManager(deps, () => user);
      if (user !== caller) throw new Error('登录会话已结束，请重新操作');
    }
    return run(loaded).catch(throwReadable);
  }
  const logged = (what: string) => (error: unknown) => log.warn(`[connectors] ${what}: ${formatError(error)}`);
  const resyncSkills = () => withServices(({ manager }) => manager.resyncSkills()).catch(logged('技能恢复未完成'));
  const invalidateSession = () => loaded?.manager.invalidateSession();

  async function enter(scope: UserScope): Promise<void> {
    user = scope;
    if (await hasConnectors(scope.root, dataDir))
      await withTimeout(resyncSkills(), ENTER_RESYNC_WAIT_MS, () => undefined);
  }
  async function leave(): Promise<void> {
    user = undefined;
    invalidateSession();
  }

  return {
    handlers: {
      connectors: {
        definitions: () => withServices(({ manager }) => manager.definitions()),
        list: () => withServices(({ manager }) => manager.list()),
        install: (id, options) => withServices(({ manager }) => manager.install(id, options)),
        checkUpdate: (id) => withServices(({ manager }) => manager.checkUpdate(id)),
        rollback: (id) => withServices(({ manager }) => manager.rollback(id)),
        login: (id, credential) => withServices(({ manager }) => manager.login(id, credential)),
        unbind: (id) => withServices(({ manager }) => manager.unbind(id)),
        setEnabled: (id, enabled) => withServices(({ manager }) => manager.setEnabled(id, enabled)),
        cancel: (id) => withServices(({ manager }) => manager.cancel(id)),
        loadDirectory: () => withServices(({ loadDirectory }) => loadDirectory()),
      },
    },
    userAreas: [{ enter, leave }],
    invalidateSession,
    dispose: leave,
    resyncSkills,
    noteSkillUninstalled: (name) =>
      withServices(({ manager }) => manager.noteSkillUninstalled(name)).catch(logged('技能删除记录失败')),
  };
}

/** Without any, the start doesn't wait for the manager to load. */
async function hasConnectors(userRoot: string, dataDir: string): Promise<boolean> {
  if (existsSync(join(userRoot, CONNECTORS_BASE_DIR, 'registry.json'))) return true;
  const builtIn = await readdir(join(dataDir, LEGACY_CONNECTORS_DIR), { withFileTypes: true }).catch(() => []);
  return builtIn.some((entry) => entry.isDirectory());
}
