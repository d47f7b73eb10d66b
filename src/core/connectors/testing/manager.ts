import { existsSync, readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { resolveDovrinSkillsDir } from '#core/skills';
import { createPlatform } from '#shell/platform/create';
import type { LegacyConnectors } from '../collaborators.ts';
import { refuse } from '../errors.ts';
import { ConnectorManager } from '../manager/manager.ts';
import type { ConnectorManagerOptions } from '../manager/options.ts';
import { readRegistry } from '../manager/registry.ts';

const unknown = (id: string) => refuse(`未知连接器: ${id}`);

const NO_BUILT_INS: LegacyConnectors = {
  list: async () => [],
  getState: unknown,
  install: unknown,
  login: unknown,
  unbind: unknown,
  setEnabled: unknown,
  endSession() {},
  async resyncSkills() {},
  async noteSkillUninstalled() {},
  restoreDirectory: () => undefined,
  saveDirectory() {},
  onChanged() {},
};

/** A manager for the user in "DIR/user", whose directory offers what `offer` is given. Runs from the project's root. */
export function createTestManager(dir: string, options: Partial<ConnectorManagerOptions>) {
  const root = join(dir, 'user');
  const skillsDir = resolveDovrinSkillsDir(root);
  const platform = createPlatform({ dataDir: dir });
  const packs = new Map<string, Buffer>();
  const logged: string[] = [];
  const opened: string[] = [];
  const log = (line: string) => void logged.push(line);
  const manager = new ConnectorManager({
    dovrinRootProvider: () => root,
    resourcesDir: dir,
    hostScript: join(process.cwd(), 'resources/connector-host/host.cjs'),
    platform,
    logger: { info: log, warn: log },
    limits: { requireHost: async () => undefined, requireNoLimits: async () => undefined },
    secretCodec: {
      encrypt: async (text) => Buffer.from(await platform.protect(text), 'base64'),
      decrypt: (bytes) => platform.unprotect(bytes.toString('base64')),
    },
    downloadPackage: async (_url, _signal, id) => packs.get(id)!,
    updateIntervalMs: 0,
    urlOpener: async (url) => void opened.push(url),
    nodeProvider: async () => process.execPath,
    createLegacy: () => NO_BUILT_INS,
    createMcpDriver: () => refuse('no driver'),
    ...options,
  });
  return {
    manager,
    root,
    skillsDir,
    base: join(root, 'connectors-v2'),
    logged,
    opened,
    offer(id: string, pack: Buffer): void {
      packs.set(id, pack);
      const entryOf = (known: string) => ({
        id: known,
        order: 0,
        categories: [],
        packUrl: `https://packs.example/${known}`,
      });
      manager.saveDirectory('scope', { entries: [...packs.keys()].map(entryOf) });
    },
    entry: (id: string) => readRegistry({ root, epoch: 0 }).get(id),
    /** The version in "SKILL.md" of every folder in the skills folder, hidden ones included. */
    skills(): Record<string, string | undefined> {
      const versionOf = (name: string) =>
        /^version: (.*)$/m.exec(readFileSync(join(skillsDir, name, 'SKILL.md'), 'utf8'))?.[1];
      return Object.fromEntries(
        (existsSync(skillsDir) ? readdirSync(skillsDir) : []).map((name) => [name, versionOf(name)]),
      );
    },
    call: (id: string, ...args: string[]) =>
      manager.invoke(manager.session(), id, args, dir, new AbortController().signal),
  };
}
