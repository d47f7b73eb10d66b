import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';
import { directRoutes } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import { createPlatform } from '#shell/platform/create';
import { ConnectorCatalogService } from '../catalog-service.ts';
import type { ConnectorServiceOptions } from '../context.ts';
import { ownNode } from '../create-legacy.ts';

export function put(file: string, content: string | Uint8Array = ''): string {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

export const namesIn = (folder: string) => (existsSync(folder) ? readdirSync(folder).sort() : []);

/** A service whose data, home and user are in a folder that lasts for one test. */
export function createTestService(options: Partial<ConnectorServiceOptions> = {}) {
  const dir = mkdtempSync(join(tmpdir(), 'built-in-connectors-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true, maxRetries: 5 }));
  const platform = createPlatform({ dataDir: dir });
  const skillsDir = resolveDovrinSkillsDir(join(dir, 'user'));
  const logged: string[] = [];
  const log = (line: string) => void logged.push(line);
  const service = new ConnectorCatalogService({
    dataDir: dir,
    homeDir: dir,
    resourcesDir: join(dir, 'resources'),
    platform,
    logger: { info: log, warn: log, error: log },
    routes: directRoutes,
    node: ownNode(platform),
    dovrinRootProvider: () => join(dir, 'user'),
    urlOpener() {},
    credentialCleanupDeps: { run: async () => ({ code: 1, stdout: '' }), rmFile: async () => undefined },
    freeBytesAt: async () => Infinity,
    ...options,
  });
  return {
    service,
    dir,
    platform,
    skillsDir,
    log: () => logged.join('\n'),
    skills: () => namesIn(skillsDir).filter((name) => !name.startsWith('.')),
  };
}
