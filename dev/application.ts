/*
 * Lays out a development installation on disk and returns the means to launch the application
 * against it. The cloud starts first, because the trusted keys, the connector rows and the service
 * addresses are taken from the running cloud. The application itself is not started here; the
 * returned function does so on demand and points it to the installation through environment
 * variables.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { cp, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { AGENT_PACKAGED_RESOURCES } from '#shared/agent/agent-files';
import { DIALECT_FILE } from './agent/dialect.ts';
import { layOutAgent } from './agent/layout.ts';
import { type Cloud, startCloud } from './cloud/cloud.ts';
import type { HostFiles } from './control-host/host-files.ts';
import { layOutControlHost } from './control-host/layout.ts';
import { toDialect } from './dialect.ts';
import { setUpVendorTools } from './vendor-tools/rows.ts';

export interface DevelopmentOptions {
  /** Folder that contains the built application. */
  buildDir: string;
  /** Holds the cloud's keys and the installation across restarts. */
  dir: string;
}

export interface Development {
  cloud: Cloud;
  controlHost: HostFiles;
  /** `ZARN_AGENT_DIALECT=alternate` makes the agent speak its other dialect, and `ZARN_CLOUD_DIALECT` the cloud. */
  startApplication(env?: NodeJS.ProcessEnv, args?: string[]): ChildProcess;
}

/** Starts the development cloud and creates an installation that uses it and the development agent. */
export async function prepareDevelopment({ buildDir, dir }: DevelopmentOptions): Promise<Development> {
  const cloudDir = join(dir, 'cloud');
  const resourcesDir = join(dir, 'resources');
  await mkdir(cloudDir, { recursive: true });
  await mkdir(resourcesDir, { recursive: true });

  const cloud = await startCloud({ dir: cloudDir, phonePageDir: join(buildDir, 'dev') });
  await layOutAgent({
    bundle: join(buildDir, 'dev/agent.cjs'),
    memoryBundle: join(buildDir, 'dev/memory.cjs'),
    resourcesDir,
    nodePath: process.execPath,
  });
  // Copying merges into an existing folder, so without this a skill dropped from the build would
  // survive from an earlier run. The force option lets the first run pass, when there is no folder
  // yet.
  await rm(join(resourcesDir, 'skills'), { recursive: true, force: true });
  await cp(join(buildDir, 'resources/skills'), join(resourcesDir, 'skills'), { recursive: true });
  await cp(join(buildDir, 'resources/connector-host'), join(resourcesDir, 'connector-host'), { recursive: true });
  // Feeds two places: the packages go to the gallery, the keys into the trusted list next to the
  // cloud's own. Without a list file both are empty.
  const local = await readLocalConnectors(process.env.ZARN_CONNECTOR_PACKAGES);
  cloud.control.gallery.localConnectors = local.packages;
  const trustedKeys = [cloud.connectorKey.trusted, ...local.keys];
  // Has to follow the copy of connector-host, which creates this folder.
  await writeFile(join(resourcesDir, 'connector-host/trusted-keys.json'), JSON.stringify(trustedKeys));
  const vendorTool = await readFile(join(buildDir, 'dev/vendor-tool.cjs'), 'utf8');
  const connectorRows = join(resourcesDir, 'connector-rows.json');
  await writeFile(connectorRows, JSON.stringify(await setUpVendorTools(cloud, vendorTool, resourcesDir)));
  await writeFile(join(resourcesDir, 'services.json'), JSON.stringify(cloud.services, null, 2));

  return {
    cloud,
    controlHost: await layOutControlHost(join(buildDir, 'dev/control-host.cjs'), resourcesDir),
    startApplication(env = {}, args = []) {
      // The caller's variables win over those of this process. With neither set, the agent speaks
      // "usual".
      const { ZARN_AGENT_DIALECT: agentDialect = 'usual', ZARN_CLOUD_DIALECT: cloudDialect } = {
        ...process.env,
        ...env,
      };
      // The agent's dialect goes into a file that must exist before the launch, while the running
      // cloud is switched in place. Both are set anew on each start, so an earlier choice does not
      // linger.
      writeFileSync(join(resourcesDir, AGENT_PACKAGED_RESOURCES, DIALECT_FILE), agentDialect);
      cloud.control.dialect = toDialect(cloudDialect);
      // NODE_EXTRA_CA_CERTS makes Node accept the certificates of the cloud. The caller's
      // variables come last and can override even those set here.
      return spawn(process.execPath, ['--enable-source-maps', join(buildDir, 'core/main.js'), ...args], {
        stdio: ['ignore', 'inherit', 'inherit'],
        env: {
          ...process.env,
          NODE_EXTRA_CA_CERTS: cloud.caFile,
          ZARN_RESOURCES_DIR: resourcesDir,
          ZARN_DEV_SITES: cloud.sites,
          ZARN_CONNECTOR_ROWS: connectorRows,
          ...env,
        },
      });
    },
  };
}

/** Reads what `pack-connector` has written. */
async function readLocalConnectors(listFile: string | undefined) {
  if (!listFile) return { packages: [], keys: [] };
  const read = async (file: string) => JSON.parse(await readFile(file, 'utf8')) as unknown;
  const { packages } = (await read(listFile)) as { packages: { id: string; title: string }[] };
  // The key file is expected beside the list: for out/list.json it is out/key.json.
  return { packages, keys: (await read(join(dirname(listFile), 'key.json'))) as object[] };
}
