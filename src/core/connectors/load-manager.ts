/*
 * Wires the connector manager to the application: network, platform, runtime, key store, older
 * connectors and the window. The same routed fetcher serves package downloads and MCP traffic, and
 * one address opener serves both kinds of connector. Debug settings can replace sites, packages
 * and keys. The result pairs the manager with a function that loads the directory into it.
 */
import { join } from 'node:path';
import { BUILD_FLAVOR, debugSetting, type Logger, type UserScope } from '#core/base';
import type { Runtime } from '#core/runtime';
import { type Broadcast, IPC } from '#shared/bridge/contract';
import type { ConnectorDirectoryResponse } from '#shared/connectors/connectors';
import { devSiteUrl, withDevSites } from '#shared/connectors/dev-sites';
import { errorMessage } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { loadDirectory } from './directory-handler.ts';
import { type DirectoryDeps, connectorDirectoryScope, loadConnectorDirectory } from './directory/query.ts';
import { type LegacyDeps, createLegacy } from './legacy/create-legacy.ts';
import { ConnectorManager } from './manager/manager.ts';
import { ConnectorMcpDriver } from './mcp/driver.ts';
import { routedFetch } from './routed-fetch.ts';
import { connectorDevPackageDownloader, connectorDevTrustKeys } from './store/dev-overlays.ts';
import { type PackageDownloader, downloadConnectorPack } from './store/download.ts';

/**
 * Extends what the directory query needs, so the same object can be handed on to that query.
 */
export interface ConnectorsDeps extends DirectoryDeps {
  appDir: string;
  resourcesDir: string;
  dataDir: string;
  platform: Platform;
  log: Logger;
  routes: LegacyDeps['routes'];
  runtime: Runtime;
  broadcast: Broadcast;
}

export interface ConnectorServices {
  manager: ConnectorManager;
  loadDirectory(): Promise<ConnectorDirectoryResponse>;
}

/**
 * `user` is a function because the user can change while the manager lives. The root is looked up
 * at each request, and is undefined while nobody is signed in.
 */
export function loadManager(deps: ConnectorsDeps, user: () => UserScope | undefined): ConnectorServices {
  const { appDir, resourcesDir, platform, log, routes, runtime, broadcast } = deps;
  // Every flavor but "debug" counts as packaged. Only an unpackaged build falls back on its own
  // executable when no Node was extracted.
  const isPackaged = BUILD_FLAVOR !== 'debug';
  const devSites = debugSetting('DEV_SITES');
  const fetcher = withDevSites(routedFetch(routes), devSites);
  const download: PackageDownloader = (url, signal) => downloadConnectorPack(url, fetcher, signal);
  // Undefined means that the ordinary download is used. A value also sets the update interval
  // below to 0, while undefined passes through `&&` and leaves the interval unset.
  const localPackages = connectorDevPackageDownloader(isPackaged, debugSetting('CONNECTOR_PACKAGES'), download);
  const common = { resourcesDir, platform, logger: log, dovrinRootProvider: () => user()?.root };
  // Returns the promise, so the manager can see that a page didn't open.
  const urlOpener = (url: string) => platform.openExternal(devSiteUrl(url, devSites));

  const manager = new ConnectorManager({
    ...common,
    limits: runtime.limits,
    urlOpener,
    hostScript: join(appDir, 'resources', 'connector-host', 'host.cjs'),
    // A development installation ships no Node.
    nodeProvider: async () =>
      (await runtime.provided.ensureNodeExtracted()) ?? (isPackaged ? undefined : process.execPath),
    secretCodec: {
      // The platform protects text and returns base64, but the manager stores bytes. Both
      // directions have to use the same encoding, or stored secrets can't be read again.
      encrypt: async (text) => Buffer.from(await platform.protect(text), 'base64'),
      decrypt: (bytes) => platform.unprotect(bytes.toString('base64')),
    },
    trustKeys: connectorDevTrustKeys(resourcesDir, isPackaged, debugSetting('CONNECTOR_PILOT_KEY')),
    downloadPackage: localPackages ?? download,
    // A developer replaces these often.
    updateIntervalMs: localPackages && 0,
    mcpFetcher: fetcher,
    createMcpDriver: (options) => new ConnectorMcpDriver(options),
    // The manager calls this with the ids that the older connectors must leave out, so it can't be
    // built beforehand.
    createLegacy: (excludedConnectorIds) =>
      createLegacy({
        ...common,
        dataDir: deps.dataDir,
        routes,
        runtime,
        excludedConnectorIds,
        // The older connectors get an opener that returns nothing, so a rejection has to be caught
        // here or it would go unhandled.
        urlOpener: (url) =>
          void urlOpener(url).catch((error) => log.warn(`[connector] 无法打开授权页面: ${errorMessage(error)}`)),
      }),
  });
  // The message carries no data. A window that receives it has to ask for the new state.
  manager.onChanged(() => broadcast(IPC.connectors.changed, undefined));

  return {
    manager,
    loadDirectory: () =>
      loadDirectory({
        manager,
        log,
        // Passed as a function so that the scope can be read again after the query and compared
        // with the one before it.
        scope: () => connectorDirectoryScope(deps),
        query: (onResponse) => loadConnectorDirectory(deps, onResponse),
      }),
  };
}
