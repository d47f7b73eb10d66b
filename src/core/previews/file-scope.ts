import { realpath, stat } from 'node:fs/promises';
import { requireDrive } from '#core/base';
import {
  type FolderRules,
  findWorkspaceFileByBasename,
  isReallyUnderRoots,
  resolveWorkspaceFilePath,
} from '#core/workspaces';
import { errorMessage } from '#shared/lib/errors';

/** Defines which folders and files may be accessed. */
export interface FileScope {
  folders: FolderRules;
  hostPath: string;
  extraRoots?: string[];
  /** Searched by file name when the path doesn't exist. Defaults to `extraRoots`. */
  searchRoots?: string[];
  /** Rejects if the file must not be opened. */
  admit(path: string): Promise<void>;
}

export interface Refusal {
  ok: false;
  error: string;
}

export const READ_FAILED = '读取失败';
const OUTSIDE_ROOTS = '该文件是通向工作空间之外的链接，无法打开';

/** Reads the file at the given path, falling back to a file with the same name. Rejects if `signal` aborts. */
export async function readInScope<R extends { ok: true }>(
  scope: FileScope,
  filePath: string,
  read: (path: string) => Promise<R | Refusal>,
  signal?: AbortSignal,
): Promise<R | Refusal> {
  const { folders, hostPath, extraRoots = [], searchRoots = extraRoots } = scope;
  const attempt = async (path: string): Promise<R | Refusal> => {
    const real = await realpath(path).catch(() => undefined);
    if (!real) return { ok: false, error: READ_FAILED };
    if (!(await isReallyInside(scope, real))) return { ok: false, error: OUTSIDE_ROOTS };
    await scope.admit(path);
    if (real !== path) await scope.admit(real);
    signal?.throwIfAborted();
    return read(real).catch(() => ({ ok: false, error: READ_FAILED }));
  };

  const resolved = resolveWorkspaceFilePath(folders, hostPath, filePath, extraRoots);
  const silence = resolved && (await requireDrive(resolved).catch(errorMessage));
  if (silence) return { ok: false, error: silence };
  const result = resolved && (await attempt(resolved));
  if (result && (result.ok || result.error !== READ_FAILED)) return result;
  signal?.throwIfAborted();
  const found = await findWorkspaceFileByBasename(folders, filePath, [hostPath, ...searchRoots]);
  if (found && found !== resolved) return attempt(found);
  return { ok: false, error: resolved ? READ_FAILED : '无法打开该文件' };
}

/** Compares real paths, because a symlink inside a root may point outside it. */
export function isReallyInside(scope: Omit<FileScope, 'admit'>, real: string): Promise<boolean> {
  const { folders, hostPath, extraRoots = [] } = scope;
  return isReallyUnderRoots(folders, real, [hostPath, ...extraRoots]);
}

/** Returns a refusal unless the path is a regular file within the size limit. */
export async function refuseUnreadable(
  path: string,
  maxBytes: number,
  tooLarge = '文件过大',
): Promise<Refusal | undefined> {
  const found = await stat(path);
  // Reading a device or pipe might never finish.
  if (!found.isFile()) return { ok: false, error: '不是文件' };
  return found.size > maxBytes ? { ok: false, error: tooLarge } : undefined;
}
