import { existsSync, readFileSync } from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { type Log, formatError, writeFileAtomic } from '#core/base';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { FolderRules } from './paths.ts';

const WORKSPACE_ROOT_FOLDER = 'PelvoDevu工作空间';
const PREFERRED_FALLBACK_DRIVE = 'D';
const ENSURE_TIMEOUT_MS = 3000;
const UNSAFE_ROOT_ERROR =
  '默认工作空间存储路径不能设置为用户主目录或磁盘根目录，请选择一个专门的子目录（如 文档\\PelvoDevu工作空间）';

/** Creates the folder and checks that it is writable. The timeout guards against slow or unreachable disks. */
async function mkdirBounded(folder: string, timeoutMs: number): Promise<void> {
  const make = async () => {
    await mkdir(folder, { recursive: true });
    const probe = join(folder, '.pelvodevu-write-probe');
    await writeFile(probe, 'ok');
    await rm(probe, { force: true });
  };
  await withTimeout(make(), timeoutMs, throwTimeout(`创建目录超时（${timeoutMs}ms）: ${folder}`));
}

export interface DefaultRootDeps {
  documentsDir: string;
  folders: FolderRules;
  log: Log;
}

/** The parent folder of the task folders that the application creates. */
export class DefaultRoot {
  readonly #deps: DefaultRootDeps;
  #registryDir: string;
  #current: string;

  constructor(deps: DefaultRootDeps, registryDir: string) {
    this.#deps = deps;
    this.#registryDir = registryDir;
    this.#current = this.#resolve();
  }

  get path(): string {
    return this.#current;
  }

  setRegistryDir(registryDir: string): void {
    this.#registryDir = registryDir;
    this.#current = this.#resolve();
  }

  /** Creates the folder, then saves it as the root. An empty path restores the default. */
  async configure(path: string): Promise<void> {
    const { folders } = this.#deps;
    if (path.trim() && !folders.path.isAbsolute(path.trim())) throw new Error('默认工作空间存储路径必须是完整路径');
    const chosen = path.trim() && folders.path.resolve(path.trim());
    if (chosen && (folders.same(chosen, homedir()) || folders.isRoot(chosen))) throw new Error(UNSAFE_ROOT_ERROR);
    const configFile = this.#configFile;
    await mkdirBounded(chosen || this.#builtIn, ENSURE_TIMEOUT_MS);
    await writeFileAtomic(configFile, JSON.stringify(chosen));
    this.#current = this.#resolve();
  }

  /** Creates the root, falling back to another location if the preferred one is unusable. */
  async ensure(): Promise<string> {
    let failure: unknown;
    for (const candidate of this.#candidates()) {
      try {
        await mkdirBounded(candidate, ENSURE_TIMEOUT_MS);
      } catch (error) {
        failure = error;
        continue;
      }
      if (!this.#deps.folders.same(candidate, this.#current)) await this.#fallBack(candidate, failure);
      return this.#current;
    }
    throw failure ?? new Error('无法创建默认工作空间目录');
  }

  async #fallBack(folder: string, failure: unknown): Promise<void> {
    const reason = failure ? errorMessage(failure) : '首选目录不可用';
    this.#deps.log.warn(`[workspace] 默认工作空间目录改用 ${folder}（原目录 ${this.#current}）: ${reason}`);
    this.#current = folder;
    if (this.#configured()) return;
    try {
      await writeFileAtomic(this.#configFile, JSON.stringify(folder));
    } catch (error) {
      this.#deps.log.warn(`[workspace] 默认工作空间目录未能记录: ${formatError(error)}`);
    }
  }

  get #configFile(): string {
    return join(this.#registryDir, 'default-workspace-root.json');
  }

  #resolve(): string {
    const configured = this.#configured();
    return configured ? this.#deps.folders.path.resolve(configured) : this.#builtIn;
  }

  get #builtIn(): string {
    return join(this.#deps.documentsDir, WORKSPACE_ROOT_FOLDER);
  }

  #configured(): string {
    try {
      const value: unknown = JSON.parse(readFileSync(this.#configFile, 'utf8'));
      return typeof value === 'string' ? value.trim() : '';
    } catch {
      return '';
    }
  }

  #candidates(): string[] {
    const { folders } = this.#deps;
    const drive = `${PREFERRED_FALLBACK_DRIVE}:\\`;
    const candidates = [this.#current];
    if (folders.path.sep === '\\' && existsSync(drive))
      candidates.push(folders.path.join(drive, WORKSPACE_ROOT_FOLDER));
    candidates.push(join(this.#registryDir, WORKSPACE_ROOT_FOLDER));
    return candidates.filter((folder, index) => candidates.findIndex((other) => folders.same(other, folder)) === index);
  }
}
