import { dirname, join } from 'node:path';
import type { Logger, NetworkRoutes } from '#core/base';
import type { AppProxy, Runtime } from '#core/runtime';
import type { Platform } from '#shell';
import { ConnectorCatalogService } from './catalog-service.ts';
import type { ConnectorServiceOptions } from './context.ts';
import { readDevSetup } from './dev-setup.ts';

export interface LegacyDeps extends Pick<
  ConnectorServiceOptions,
  'dataDir' | 'resourcesDir' | 'excludedConnectorIds' | 'dovrinRootProvider' | 'urlOpener'
> {
  platform: Platform;
  logger: Logger;
  routes: NetworkRoutes & Pick<AppProxy, 'resolveProxyUrl'>;
  runtime: Runtime;
}

export function createLegacy({ runtime: { provided }, ...deps }: LegacyDeps): ConnectorCatalogService {
  const { platform, routes, dataDir } = deps;
  const { node: exe, npmCli } = provided.programs();
  const dev = readDevSetup();
  return new ConnectorCatalogService({
    ...deps,
    node: { exe, npmCli, ensureExtracted: async () => (await provided.ensureNodeExtracted()) !== undefined },
    github: { clientId: process.env.ZARN_GITHUB_CLIENT_ID },
    proxyUrlProvider: (url) => routes.resolveProxyUrl(url),
    clipboardWriter: (text) => platform.writeClipboardText(text),
    // Unbinding a stand-in must not touch the developer's real sign-ins.
    ...(dev && {
      node: ownNode(platform),
      homeDir: dataDir,
      // The stand-in SDK needs none of the room that a real one does.
      freeBytesAt: async () => Infinity,
      npmRegistries: dev.npmRegistries,
      github: dev.github,
      credentialCleanupDeps: { run: async () => ({ code: 1, stdout: '' }), rmFile: async () => undefined },
    }),
  });
}

/** The Node that runs this process, for a development installation, which ships none. */
export function ownNode({ runtimes }: Pick<Platform, 'runtimes'>): ConnectorServiceOptions['node'] {
  const { node, npmCli } = runtimes.node.programs;
  const root = join(dirname(process.execPath), ...node.split('/').slice(1).fill('..'));
  return { exe: process.execPath, npmCli: join(root, npmCli), ensureExtracted: async () => true };
}
