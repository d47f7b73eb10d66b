import { lstat, rename, stat } from 'node:fs/promises';
import { requireDrive } from '#core/base';
import type { Result } from '#shared/bridge/app';
import type { LocalListing, LocalPageOptions } from '#shared/files/files';
import { isValidEntryName } from '#shared/files/workspace-names';
import { errorCode } from '#shared/lib/errors';
import { type Platform, isForeignShare } from '#shell';
import { fileFacts, friendlyError, pageOf } from './folder-page.ts';

const REFUSED = { ok: false, error: '路径无效' } as const;
const INVALID_NAME_ERROR = '名称不能为空，也不能包含 < > : " / \\ | ? * 等字符';

/** Browses the local drives. */
export class LocalDisk {
  readonly #platform: Pick<Platform, 'path' | 'listDrives'>;

  constructor(platform: Pick<Platform, 'path' | 'listDrives'>) {
    this.#platform = platform;
  }

  async listLocalDrives(): Promise<LocalListing> {
    const drives = await this.#platform.listDrives();
    return {
      ok: true,
      entries: drives.map((path) => ({ name: path.replace(/\\$/, ''), path, kind: 'directory' })),
    };
  }

  /** Symlinks are listed with the kind of their target. */
  async listLocalDirectory(path: string, page: LocalPageOptions = {}): Promise<LocalListing> {
    const folder = this.#normalizeLocalPath(path);
    if (!folder) return REFUSED;
    const pathOf = (name: string) => this.#platform.path.join(folder, name);
    try {
      await requireDrive(folder);
      return await pageOf(folder, page, {
        isShown: ({ name }) => page.withHidden || !name.startsWith('.'),
        async kindOf(entry) {
          const target = entry.isSymbolicLink() ? await stat(pathOf(entry.name)).catch(() => undefined) : entry;
          return target?.isDirectory() ? 'directory' : target?.isFile() ? 'file' : undefined;
        },
        async describe({ name, kind }) {
          const entry = { name, path: pathOf(name), kind };
          if (kind === 'directory') return entry;
          const facts = await fileFacts(entry.path);
          return facts && { ...entry, ...facts };
        },
      });
    } catch (error) {
      return { ok: false, error: friendlyError(error) };
    }
  }

  async renameLocalEntry(path: string, newName: string): Promise<Result<{ path: string }>> {
    const source = this.#normalizeLocalPath(path);
    if (!source) return REFUSED;
    const name = String(newName ?? '').trim();
    if (!isValidEntryName(name)) return { ok: false, error: INVALID_NAME_ERROR };
    const target = this.#platform.path.join(this.#platform.path.dirname(source), name);
    if (target === source) return { ok: true, path: target };
    try {
      await requireDrive(source);
      await lstat(source);
      if (await exists(target)) return { ok: false, error: '同名文件已存在' };
      await rename(source, target);
      return { ok: true, path: target };
    } catch (error) {
      return { ok: false, error: friendlyError(error) };
    }
  }

  #normalizeLocalPath(path: unknown): string | undefined {
    if (typeof path !== 'string' || path.includes('\0')) return undefined;
    const trimmed = path.trim();
    const isLocal = this.#platform.path.isAbsolute(trimmed) && !isForeignShare(trimmed);
    return isLocal ? this.#platform.path.resolve(trimmed) : undefined;
  }
}

async function exists(path: string): Promise<boolean> {
  try {
    await lstat(path);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
