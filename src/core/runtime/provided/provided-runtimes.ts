import { existsSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { type Log, formatError, isBusyFsError, readTextFile, writeFileAtomic } from '#core/base';
import { CONNECTOR_CATALOG } from '#shared/connectors/catalog';
import { CONNECTOR_CLI_CONFIG_FILE, CONNECTOR_COMMANDS_DIR, LEGACY_CONNECTORS_DIR } from '#shared/connectors/folders';
import { SerialQueue } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { Platform, RuntimeLayout } from '#shell';
import { isFile } from '../process/integrity.ts';
import { forceRemoveDir } from './force-remove.ts';
import { extractAndReplace, hasRequiredFiles } from './unpack.ts';

const MSVCP140_DLL = 'msvcp140.dll';
/** Python directories used by earlier versions. */
const LEGACY_PYTHON_RUNTIME_DIRS = ['python-embed'];

type RuntimeName = 'python' | 'node' | 'git';

interface Provided {
  name: RuntimeName;
  title: string;
  /** Fallback version when the installation has no VERSION file. */
  unversioned: string;
  /** File that records the unpacked version, relative to the runtimes directory. */
  marker: string;
  withoutArchive: string;
}

const PROVIDED: Provided[] = [
  {
    name: 'python',
    title: 'Python',
    unversioned: 'unknown',
    marker: 'python/.version',
    withoutArchive: '预置 Python 不可用（dovrin skill 的 python 脚本将不可用）',
  },
  {
    name: 'node',
    title: 'Node',
    unversioned: 'node',
    marker: '.version',
    withoutArchive: 'Node 运行时不可用（dovrin 工具的 npx 调用将不可用）',
  },
  { name: 'git', title: 'Git', unversioned: 'git', marker: 'git/.version', withoutArchive: '内置 Git 不可用' },
];

/** Where the Python packages of a user's skills are: in a virtual environment, in a plain folder, or nowhere. */
export interface SkillPython {
  interpreter?: string;
  siteDir?: string;
}

export interface ProvidedRuntimesDeps {
  resourcesDir: string;
  dataDir: string;
  platform: Pick<Platform, 'runtimes' | 'unpack'>;
  log: Pick<Log, 'info' | 'warn'>;
}

/** The bundled Python, Node and Git. The agent uses these rather than any versions installed on the computer. */
export class ProvidedRuntimes {
  readonly #deps: ProvidedRuntimesDeps;
  readonly #root: string;
  readonly #preparations = new SerialQueue();
  #ready = new Set<RuntimeName>();
  #missing: string[] = [];

  constructor(deps: ProvidedRuntimesDeps) {
    this.#deps = deps;
    this.#root = join(deps.dataDir, 'runtime');
  }

  /** Titles of the bundled runtimes that failed to unpack. */
  get missing(): readonly string[] {
    return this.#missing;
  }

  /** Unpacks new or damaged runtimes. Takes only a few reads when all are up to date. Never rejects. */
  prepare(signal: AbortSignal, onUnpack: () => void): Promise<void> {
    return this.#preparations.run(async () => {
      const outcomes = await Promise.all(PROVIDED.map((runtime) => this.#prepareOne(runtime, signal, onUnpack)));
      this.#ready = new Set(PROVIDED.filter((_, index) => outcomes[index] === 'ready').map(({ name }) => name));
      this.#missing = PROVIDED.filter((_, index) => outcomes[index] === 'failed').map(({ title }) => title);
    });
  }

  /** Unpacks Node if it is needed before the agent has started. Returns its executable, or undefined on failure. */
  async ensureNodeExtracted(): Promise<string | undefined> {
    const { node } = this.programs();
    if (this.#ready.has('node') && (await isFile(node))) return node;
    return this.#preparations.run(async () => {
      const runtime = PROVIDED.find(({ name }) => name === 'node')!;
      const outcome = await this.#prepareOne(runtime, new AbortController().signal, () => undefined);
      if (outcome !== 'ready') return undefined;
      this.#ready.add('node');
      return node;
    });
  }

  /**
   * Environment variables that point the agent and its tools at the runtimes and the connectors' commands. The Python of
   * a source checkout stands in for a missing bundled one.
   */
  environment(
    { interpreter, siteDir }: SkillPython = {},
    userRoot = this.#deps.dataDir,
    sourcePython?: string,
  ): Record<string, string> {
    const { node, git, python } = this.#deps.platform.runtimes;
    const program = <P extends string>(name: RuntimeName, layout: RuntimeLayout<P>, key: P) =>
      join(this.#root, name, layout.programs[key]);
    const isReady = (name: RuntimeName) => String(this.#ready.has(name));
    const venvPython = interpreter ?? (this.#ready.has('python') ? undefined : sourcePython);
    const pythonExe = venvPython ?? program('python', python, 'python');
    const bash = program('git', git, 'bash');
    const commands = join(userRoot, CONNECTOR_COMMANDS_DIR);
    const legacy = join(this.#deps.dataDir, LEGACY_CONNECTORS_DIR);
    // Listed before they exist, so that a connector works without a restart of the agent.
    const connectorDirs = [
      commands,
      ...CONNECTOR_CATALOG.filter((row) => !row.retired).map(({ id }) => join(legacy, id)),
    ];
    return {
      ZARN_PYTHON_HOME: venvPython ? dirname(dirname(venvPython)) : join(this.#root, 'python'),
      ...(siteDir && { PYTHONPATH: siteDir }),
      ZARN_PYTHON_BASE_EXE: pythonExe,
      ZARN_PYTHON_EXE: pythonExe,
      ZARN_NODE_EXE: program('node', node, 'node'),
      ZARN_NPM_CMD: program('node', node, 'npm'),
      ZARN_NPX_CMD: program('node', node, 'npx'),
      ZARN_GIT_EXE: program('git', git, 'git'),
      ZARN_GIT_BASH_EXE: bash,
      GIT_BASH: bash,
      ZARN_RUNTIME_SOURCE: sourcePython ? 'source' : 'managed',
      ZARN_RUNTIME_PYTHON_READY: venvPython ? 'true' : isReady('python'),
      ZARN_RUNTIME_NODE_READY: isReady('node'),
      ZARN_RUNTIME_GIT_READY: isReady('git'),
      REZUVEVOVIZ_CONNECTORS_DIR: commands,
      REZUVEVOVIZ_CONNECTOR_CLI_CONFIG: join(legacy, CONNECTOR_CLI_CONFIG_FILE),
      PATH: [
        interpreter && dirname(interpreter),
        sourcePython && dirname(sourcePython),
        ...this.getProvidedDirs(),
        ...connectorDirs,
        process.env.PATH,
      ]
        .filter(Boolean)
        .join(delimiter),
    };
  }

  /** The programs that install packages. They exist only once their runtimes are unpacked. */
  programs(): { node: string; npmCli: string; python: string } {
    const { node, python } = this.#deps.platform.runtimes;
    return {
      node: join(this.#root, 'node', node.programs.node),
      npmCli: join(this.#root, 'node', node.programs.npmCli),
      python: join(this.#root, 'python', python.programs.python),
    };
  }

  /** Returns the Git executable's path, or undefined if Git isn't ready. */
  getGit(): string | undefined {
    const { programs } = this.#deps.platform.runtimes.git;
    return this.#ready.has('git') ? join(this.#root, 'git', programs.git) : undefined;
  }

  /** The PATH entries of the runtimes that are ready. */
  getProvidedDirs(): string[] {
    const { runtimes } = this.#deps.platform;
    return (['python', 'node', 'git'] as const)
      .filter((name) => this.#ready.has(name))
      .flatMap((name) => runtimes[name].path.map((folder) => join(this.#root, name, folder)));
  }

  #archive(name: RuntimeName): string {
    return join(this.#deps.resourcesDir, this.#deps.platform.runtimes[name].archive);
  }

  async #prepareOne(runtime: Provided, signal: AbortSignal, onUnpack: () => void) {
    try {
      return (await this.#ensureExtracted(runtime, signal, onUnpack)) ? 'ready' : 'not provided';
    } catch (error) {
      this.#deps.log.warn(`[dovrin] ${runtime.title} 运行时准备失败: ${formatError(error)}`);
      return 'failed';
    }
  }

  async #ensureExtracted(runtime: Provided, signal: AbortSignal, onUnpack: () => void): Promise<boolean> {
    const { resourcesDir, platform, log } = this.#deps;
    const { name, title } = runtime;
    const layout = platform.runtimes[name];
    const archive = this.#archive(name);
    const folder = join(this.#root, name);
    const marker = join(this.#root, runtime.marker);

    const version = (await readTextFile(join(resourcesDir, name, 'VERSION')))?.trim() || runtime.unversioned;
    // A mark that another program holds doesn't make the runtime unusable.
    const current = (await readTextFile(marker).catch(() => version))?.trim() ?? '';
    const isComplete = await hasRequiredFiles(folder, layout);
    if (version !== current || !isComplete) {
      if (await isFile(archive)) {
        const program = layout.required[0]!;
        let reason = '关键模块缺失（上次解压产物不完整）';
        if (version !== current) reason = `版本标记不一致（${current || '无'} -> ${version}）`;
        else if (!(await isFile(join(folder, program)))) reason = `${program} 缺失`;
        log.info(`[runtime] ${title} 运行时${reason}，重新解压…`);
        onUnpack();
        await this.#unpack(runtime, version, signal).catch((error: unknown) => {
          // On Windows, a program that a task has left running may still use the old copy.
          if (!isComplete || !isBusyFsError(error)) throw error;
          log.warn(`[runtime] ${title} 运行时正被使用，沿用原有版本，下次启动时再更新: ${formatError(error)}`);
        });
      } else if (name === 'python' && isComplete) {
        // Keep the existing copy, because the user's skills were set up with it.
        log.warn(`[runtime] 缺少 ${archive}，沿用已解压的 Python 运行时`);
      } else {
        log.warn(`[runtime] 缺少 ${archive}，${runtime.withoutArchive}`);
        return false;
      }
    }
    if (name === 'python') await this.#completePython(folder);
    return true;
  }

  async #unpack({ name, title, marker }: Provided, version: string, signal: AbortSignal): Promise<void> {
    const { platform, log } = this.#deps;
    const folder = join(this.#root, name);
    await extractAndReplace({
      archive: this.#archive(name),
      folder,
      layout: platform.runtimes[name],
      platform,
      signal,
    });
    // A missing marker only causes another unpack.
    await writeFileAtomic(join(this.#root, marker), `${version}\n`).catch(() => undefined);
    log.info(`[runtime] ${title} 运行时已解压: ${folder}（${version}）`);
  }

  /** Best effort: a failure here must not make Python unavailable. */
  async #completePython(folder: string): Promise<void> {
    const { resourcesDir, platform, log } = this.#deps;
    const { python, python3 } = platform.runtimes.python.programs;
    if (!(await isFile(join(folder, python3)))) {
      await copyFile(join(folder, python), join(folder, python3)).then(
        () => log.info(`[runtime] 已创建 ${python3} 别名（指向同一预置 Python）`),
        () => undefined,
      );
    }

    const library = join(resourcesDir, 'python', MSVCP140_DLL);
    if (await isFile(library)) {
      const target = join(folder, MSVCP140_DLL);
      const isNew = !(await isFile(target));
      try {
        await copyFile(library, target);
        if (isNew) log.info(`[runtime] 已随 Python 运行时附带 ${MSVCP140_DLL}`);
      } catch (error) {
        const effect = 'C++ 扩展如 greenlet 在未装 VC++ 的机器上会加载失败';
        log.warn(`[runtime] 无法写入 ${MSVCP140_DLL}（${effect}）: ${errorMessage(error)}`);
      }
    }

    for (const name of LEGACY_PYTHON_RUNTIME_DIRS) {
      const legacy = join(this.#root, name);
      if (!existsSync(legacy)) continue;
      try {
        await forceRemoveDir(legacy);
        log.info(`[runtime] 已清理旧 Python 运行时: ${legacy}`);
      } catch (error) {
        log.warn(`[runtime] 清理旧 Python 运行时失败（不影响新运行时）: ${legacy}: ${errorMessage(error)}`);
      }
    }
  }
}
