import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { type UserScope, formatError, readTextFile, removePath } from '#core/base';
import { ZarnError } from '#shared/lib/errors';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { exists, readJson } from '../folders.ts';
import { assertSuccess } from './runner.ts';
import type { UnionRequirements } from './scan.ts';
import { type PythonRecord, openDepsStamp } from './stamp.ts';
import { type DepsTools, buildChildEnv, pipIndexOf } from './tools.ts';
import { SkillVenv } from './venv.ts';

const VENV_TIMEOUT_MS = 2 * 60_000;
const PIP_TIMEOUT_MS = 15 * 60_000;
const PY_FAIL_COOLDOWN_THRESHOLD = 3;
const PY_FAIL_COOLDOWN_MS = 60 * 60_000;
const UNION_FILE = 'requirements.union.txt';

/** The install was not attempted, because it has failed too often. The message is that of the last failure. */
export class PythonCooldownError extends ZarnError {}

/** Installs the Python requirements of a user's skills, all into one environment. */
export class PythonInstaller {
  readonly #tools: DepsTools;
  /** The user roots whose cooldown has been logged. */
  readonly #loggedOnce = new Set<string>();

  constructor(tools: DepsTools) {
    this.#tools = tools;
  }

  /** Returns whether there was anything to do. A manual request ignores the cooldown. */
  async runPythonDeps({ lines, unionHash }: UnionRequirements, user: UserScope, isManual: boolean): Promise<boolean> {
    const { programs, layouts } = this.#tools;
    const basePython = programs.python;
    if (!(await exists(basePython))) throw new Error('内置 Python 运行时不可用（安装包缺失 python-win）');
    const venv = new SkillVenv(user.root, layouts.venv);
    const pythonVersion = await readPythonVersion(basePython);
    const isAlive = (await venv.skillDepsVenvPythonPath(basePython)) !== null;
    const { pyVenv: last } = await openDepsStamp(user.root).read();
    const isSame =
      last?.unionHash === unionHash && last.pythonVersion === pythonVersion && last.basePython === basePython;
    // After a failure the environment may be new and empty, whatever the last success installed.
    if (isSame && !last.failCount && (isAlive || (await venv.usedPySiteDir()))) return false;
    if (last && !isManual) this.#assertNoCooldown(last, user.root);

    try {
      // Otherwise an environment that an interrupted run left empty would pass for the earlier, complete install.
      if (isSame) await writeRecord(user.root, () => ({ ...last, unionHash: '' }));
      // An update may put another Python into the same folder, which can't use the packages of the earlier one.
      const isOtherBase =
        last?.basePython !== undefined &&
        (last.basePython !== basePython || releaseOf(last.pythonVersion) !== releaseOf(pythonVersion));
      const isClean = await this.#cleanUp(venv, isOtherBase || !isAlive);
      user.signal.throwIfAborted();
      await mkdir(venv.depsDir, { recursive: true });
      await writeFile(join(venv.depsDir, UNION_FILE), `${lines.join('\n')}\n`);
      const installTarget = await this.#install(venv, isClean, user.signal);
      const okAt = new Date().toISOString();
      await writeRecord(user.root, () => ({ unionHash, pythonVersion, okAt, basePython, installTarget, failCount: 0 }));
      this.#loggedOnce.delete(user.root);
      return true;
    } catch (error) {
      // The user's folder may be about to be deleted.
      if (!user.signal.aborted) await this.#recordPythonFailure(user.root, error);
      throw error;
    }
  }

  #assertNoCooldown({ failCount, attemptedAt = '', lastError = '未知' }: PythonRecord, userRoot: string): void {
    const leftMs = Date.parse(attemptedAt) + PY_FAIL_COOLDOWN_MS - Date.now();
    if (!(failCount >= PY_FAIL_COOLDOWN_THRESHOLD && leftMs > 0)) return;
    if (!this.#loggedOnce.has(userRoot)) {
      this.#loggedOnce.add(userRoot);
      const minutes = Math.max(1, Math.round(leftMs / 60_000));
      this.#tools.log.warn(
        `[skill-deps] python 依赖连续失败 ${failCount} 次，${minutes} 分钟内不再自动重试（可在界面手动重试解除；上次错误: ${lastError}）`,
      );
    }
    throw new PythonCooldownError(lastError, 'PYTHON_COOLDOWN');
  }

  /** Returns false if an outdated environment couldn't be removed. */
  async #cleanUp(venv: SkillVenv, isOutdated: boolean): Promise<boolean> {
    const { log } = this.#tools;
    const tryRemove = (dir: string, warning: string) =>
      removePath(dir).then(
        () => true,
        (error: unknown) => {
          log.warn(`[skill-deps] ${warning}: ${dir}: ${formatError(error)}`);
          return false;
        },
      );
    const isClean = !isOutdated || (await tryRemove(venv.dir, '清理旧基座依赖目录失败（改走 py-site）'));
    await tryRemove(venv.pySiteDir, '清理旧 py-site 失败（pip 将覆盖可安装文件）');
    return isClean;
  }

  async #install(venv: SkillVenv, isClean: boolean, signal: AbortSignal): Promise<'venv' | 'py-site'> {
    const { programs, log } = this.#tools;
    const hasInterpreter = await exists(venv.python);
    if (!isClean || (hasInterpreter && !(await venv.skillDepsVenvHomeAlive()))) {
      log.warn('[skill-deps] 旧 py-venv 不可安全复用，改走 py-site，避免残包注入 Agent');
    } else if (hasInterpreter || (await this.#createVenv(venv, signal))) {
      await this.#pipInstall(venv.python, [], venv, signal);
      return 'venv';
    }
    await this.#pipInstall(programs.python, ['--target', venv.pySiteDir], venv, signal);
    log.info('[skill-deps] python 依赖已装到 py-site（venv 不可用退化路径）');
    return 'py-site';
  }

  async #createVenv(venv: SkillVenv, signal: AbortSignal): Promise<boolean> {
    const { programs, runner, log } = this.#tools;
    log.info('[skill-deps] 创建 skill-deps python venv…');
    try {
      const options = { env: await buildChildEnv(this.#tools), timeoutMs: VENV_TIMEOUT_MS, signal };
      await mkdir(venv.dir, { recursive: true });
      await writeFile(venv.unfinishedMark, '');
      const { code, stderr } = await runner(programs.python, ['-m', 'venv', venv.dir], options);
      if (code === 0 && (await exists(venv.python))) {
        await removePath(venv.unfinishedMark);
        return true;
      }
      log.warn(`[skill-deps] venv 创建失败（code=${code}）: ${stderr.trim().slice(-200)}`);
    } catch (error) {
      log.warn(`[skill-deps] venv 创建异常: ${formatError(error)}`);
    }
    return false;
  }

  async #pipInstall(python: string, target: string[], venv: SkillVenv, signal: AbortSignal): Promise<void> {
    const { runner, log } = this.#tools;
    const index = pipIndexOf(this.#tools);
    // Only wheels, so that no package's build script runs on the user's computer.
    const args = [
      '-m',
      'pip',
      'install',
      '--no-input',
      '--disable-pip-version-check',
      '--only-binary=:all:',
      ...target,
    ];
    if (index) args.push('--index-url', index);
    args.push('-r', join(venv.depsDir, UNION_FILE));
    const withoutLogin = index.replace(/\/\/[^/]*@/, '//');
    log.info(`[skill-deps] pip install -r ${UNION_FILE}${index && `（index=${withoutLogin}）`}…`);
    assertSuccess(
      'pip',
      await runner(python, args, { env: await buildChildEnv(this.#tools), timeoutMs: PIP_TIMEOUT_MS, signal }),
    );
  }

  async #recordPythonFailure(userRoot: string, error: unknown): Promise<void> {
    await writeRecord(userRoot, (last) => ({
      unionHash: '',
      pythonVersion: '',
      okAt: new Date(0).toISOString(),
      ...last,
      attemptedAt: new Date().toISOString(),
      failCount: (last?.failCount ?? 0) + 1,
      lastError: formatError(error).slice(0, 200),
    })).catch((cause: unknown) =>
      this.#tools.log.warn(`[skill-deps] 记录 python 安装失败戳失败: ${formatError(cause)}`),
    );
  }
}

async function writeRecord(userRoot: string, next: (last?: PythonRecord) => PythonRecord): Promise<void> {
  await openDepsStamp(userRoot).change((stamp) => ({ ...stamp, pyVenv: next(stamp.pyVenv) }));
}

/** Packages stay usable from 3.12.4 to 3.12.5, and can't be installed again while the user is offline. */
const releaseOf = (version: string) => /^\d+\.\d+(?=\.)/.exec(version)?.[0] ?? version;

/** A mark that changes with the bundled Python's version. */
export async function readPythonVersion(pythonExe: string): Promise<string> {
  const folder = dirname(pythonExe);
  const version = textOf(await readTextFile(join(folder, 'VERSION')).catch(() => undefined));
  const lock = textOf(fieldsOf(await readJson(join(folder, 'BUNDLE_PROFILE.json'))).sourceLockSha256);
  return version ?? (lock ? `lock:${lock.slice(0, 16)}` : 'unknown');
}
