import { stat } from 'node:fs/promises';
import { findOnDisk, requireDrive, realPath } from '#core/base';
import {
  type FolderRules,
  isReallyUnderRoots,
  resolveDirectPreviewPath,
  resolveWorkspaceFilePath,
} from '#core/workspaces';
import { FILE_GONE, type FileRefusal } from '#shared/files/files';
import { errorMessage, isMissingFile } from '#shared/lib/errors';

/** Defines which folders and files may be accessed. */
export interface FileScope {
  folders: FolderRules;
  hostPath: string;
  extraRoots?: string[];
  /** Rejects if the file must not be opened. */
  admit(path: string): Promise<void>;
}

export const READ_FAILED = '读取失败';
const OUTSIDE_ROOTS = '该文件是通向工作空间之外的链接，无法打开';

const GONE: FileRefusal = { ok: false, error: FILE_GONE, isGone: true };

/** Reads the file at the given path, and never another one in its place. Rejects if `signal` aborts. */
export async function readInScope<R extends { ok: true }>(
  scope: FileScope,
  filePath: string,
  read: (path: string) => Promise<R | FileRefusal>,
  signal?: AbortSignal,
): Promise<R | FileRefusal> {
  const { folders, hostPath, extraRoots = [] } = scope;
  const path = resolveWorkspaceFilePath(folders, hostPath, filePath, extraRoots);
  if (!path) return refuseOutside(folders, filePath, '无法打开该文件');
  const silence = await requireDrive(path).catch(errorMessage);
  if (silence) return { ok: false, error: silence };
  const refuse = (error: unknown): FileRefusal => (isMissingFile(error) ? GONE : { ok: false, error: READ_FAILED });
  const real = await realPath(path).catch(refuse);
  if (typeof real !== 'string') return real;
  if (!(await isReallyInside(scope, real))) return { ok: false, error: OUTSIDE_ROOTS };
  await scope.admit(path);
  if (real !== path) await scope.admit(real);
  signal?.throwIfAborted();
  return read(real).catch(refuse);
}

/** For a path that may not be read. The user is told if there is nothing at it any more. */
export async function refuseOutside(folders: FolderRules, filePath: string, error: string): Promise<FileRefusal> {
  const path = resolveDirectPreviewPath(folders, filePath);
  const isGone = path !== undefined && (await findOnDisk(path).catch(() => true)) === undefined;
  return { ok: false, error, ...(isGone && { isGone }) };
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
): Promise<FileRefusal | undefined> {
  const found = await stat(path);
  // Reading a device or pipe might never finish.
  if (!found.isFile()) return { ok: false, error: '不是文件' };
  return found.size > maxBytes ? { ok: false, error: tooLarge } : undefined;
}
