import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { readTextFile } from '#core/base';
import type { RuntimeLayouts } from '#shell';
import { exists } from '../folders.ts';
import { openDepsStamp } from './stamp.ts';

/** A package folder without its file was cut short, for example by a removal while Python held it open. */
const SENTINELS = [
  ['cryptography', 'exceptions.py'],
  ['charset_normalizer', 'api.py'],
] as const;

/** Where one user's Python packages for skills are, and whether they can be used. */
export class SkillVenv {
  readonly #userRoot: string;
  readonly #layout: RuntimeLayouts['venv'];
  readonly depsDir: string;
  readonly dir: string;
  readonly python: string;
  /** Exists while the environment is being created. One that was cut off has an interpreter, but no pip. */
  readonly unfinishedMark: string;
  /** Takes the packages when no virtual environment can be had. */
  readonly pySiteDir: string;

  constructor(userRoot: string, layout: RuntimeLayouts['venv']) {
    this.#userRoot = userRoot;
    this.#layout = layout;
    this.depsDir = join(userRoot, 'skill-deps');
    this.dir = join(this.depsDir, 'py-venv');
    this.python = join(this.dir, layout.python);
    this.unfinishedMark = join(this.dir, '.unfinished');
    this.pySiteDir = join(this.depsDir, 'py-site');
  }

  /** Returns the environment's interpreter if it is fit to run skills. */
  async skillDepsVenvPythonPath(expectedBasePython: string): Promise<string | null> {
    const isUsable =
      (await exists(this.python)) &&
      !(await exists(this.unfinishedMark)) &&
      (await this.#installTarget()) !== 'py-site' &&
      (await this.skillDepsVenvHomeAlive()) &&
      (await this.#skillDepsVenvUsesBase(expectedBasePython)) &&
      (await this.#skillDepsVenvPackagesIntact());
    return isUsable ? this.python : null;
  }

  /** Returns the plain package folder if the last install went there. */
  async usedPySiteDir(): Promise<string | null> {
    return (await this.#installTarget()) === 'py-site' && (await exists(this.pySiteDir)) ? this.pySiteDir : null;
  }

  /** Whether the interpreter that the environment was made from still exists. */
  async skillDepsVenvHomeAlive(): Promise<boolean> {
    const config = await this.#readConfig();
    if (typeof config === 'string') return config === 'missing';
    return exists(config.executable ?? config.home ?? this.python);
  }

  /** The agent's start doesn't fail if the record can't be read. */
  async #installTarget(): Promise<'venv' | 'py-site' | undefined> {
    const stamp = await openDepsStamp(this.#userRoot)
      .read()
      .catch(() => undefined);
    return stamp?.pyVenv?.installTarget;
  }

  async #skillDepsVenvUsesBase(basePython: string): Promise<boolean> {
    const config = await this.#readConfig();
    if (typeof config === 'string') return config === 'missing';
    // Python may record its own path with links resolved.
    const bases = [basePython, await realpath(basePython).catch(() => basePython)];
    const isOneOf = (path: string | undefined, expected: string[]) =>
      !path || expected.map(plain).includes(plain(path));
    return isOneOf(config.executable, bases) && isOneOf(config.home, bases.map(dirname));
  }

  async #skillDepsVenvPackagesIntact(): Promise<boolean> {
    for (const site of await this.#layout.sitePackages(this.dir)) {
      for (const [name, file] of SENTINELS) {
        if ((await exists(join(site, name))) && !(await exists(join(site, name, file)))) return false;
      }
    }
    return true;
  }

  async #readConfig() {
    const text = await readTextFile(join(this.dir, 'pyvenv.cfg')).catch(() => null);
    if (typeof text !== 'string') return text === null ? 'unreadable' : 'missing';
    const read = (key: string) => new RegExp(`^${key}[ \\t]*=[ \\t]*(\\S.*)`, 'm').exec(text)?.[1]?.trim();
    return { executable: read('executable'), home: read('home') };
  }
}

function plain(path: string): string {
  return path
    .trim()
    .replace(/[\\/]+/g, '\\')
    .toLowerCase();
}
