import { constants, copyFile, readFile, stat, writeFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { requireDrive, writeFileAtomic, realPath } from '#core/base';
import { resolveWorkspaceFilePath } from '#core/workspaces';
import type { EditorFileReadResult, EditorFileWriteRequest, EditorFileWriteResult } from '#shared/files/files';
import { MAX_BINARY_PREVIEW_BYTES } from '#shared/files/preview-kinds';
import { errorCode, errorMessage, failureText } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { toBase64 } from './base64.ts';
import { type FileScope, isReallyInside, readInScope, refuseUnreadable } from './file-scope.ts';
import { isMarkedFinal, requireChangeable } from './read-only.ts';

const INVALID_PATH = '路径越界或无效';

/** The file is no longer the one that the editor has read. */
class Conflict extends Error {
  readonly isGone: boolean;

  constructor(message: string, isGone: boolean) {
    super(message);
    this.isGone = isGone;
  }
}

/** Returns the file's content and its mtime, which a later save uses to detect external changes. */
export async function readWorkspaceEditorFile(scope: FileScope, filePath: string): Promise<EditorFileReadResult> {
  return readInScope(scope, filePath, async (path): Promise<EditorFileReadResult> => {
    const refusal = await refuseUnreadable(path, MAX_BINARY_PREVIEW_BYTES);
    if (refusal) return refusal;
    // Stat before reading, so a change in between is detected as a conflict.
    const { mtimeMs } = await stat(path);
    const content = await readFile(path);
    const isFinal = await isMarkedFinal(content);
    const readOnly = isFinal ? '文件已标记为最终状态' : await requireChangeable(path).then(() => undefined, refusalOf);
    return { ok: true, content: await toBase64(content), mtimeMs, ...(readOnly && { readOnly }) };
  });
}

/** Returns undefined if another program only holds the file, since it can be edited now and saved later. */
function refusalOf(error: unknown): string | undefined {
  return ['READ_ONLY', 'EROFS'].includes(errorCode(error) ?? '') ? failureText(error) : undefined;
}

/** Replaces the file atomically. The file is left untouched if any check fails. */
export async function writeWorkspaceEditorFile(
  scope: FileScope,
  filePath: string,
  { base64, expectedMtimeMs, backup, onlyBackup }: EditorFileWriteRequest,
  replaceFile?: Platform['replaceFile'],
): Promise<EditorFileWriteResult> {
  // Node skips what isn't Base64, so such text would replace the document with nothing, or with rubbish.
  if (!/[A-Za-z\d+/]{2}/.test(base64)) return { ok: false, error: '写入内容为空' };
  const target = await findTarget(scope, filePath);
  if ('error' in target) return { ok: false, ...target };
  const { path } = target;
  await scope.admit(path);
  if (Math.floor((base64.length * 3) / 4) > MAX_BINARY_PREVIEW_BYTES) return { ok: false, error: '内容过大' };
  if (!isBase64(base64)) return { ok: false, error: '写入失败' };

  const confirm = () => requireUnchanged(path, expectedMtimeMs);
  try {
    const current = await stat(path).catch(() => undefined);
    if (current && !current.isFile()) return { ok: false, error: INVALID_PATH };
    if (onlyBackup) {
      const content = Buffer.from(base64, 'base64');
      const store = (target: string) => writeFile(target, content, { mode: current?.mode, flag: 'wx' });
      const isLasting = onlyBackup === 'lasting';
      const backupPath = await (isLasting ? keepUnderFreeName(path, store) : keepBackup(path, content, current?.mode));
      return { ok: true, mtimeMs: current?.mtimeMs ?? 0, backupPath };
    }
    if (current) await requireChangeable(path);
    // A refused save must leave the earlier backup too.
    await confirm();
    let backupPath: string | undefined;
    if (backup && current) {
      // The editor hasn't read the version that is replaced, so the save fails if it can't be kept.
      const isForeign = expectedMtimeMs === undefined;
      const copy = (target: string) => copyFile(path, target, constants.COPYFILE_EXCL);
      backupPath = await (isForeign ? keepUnderFreeName(path, copy) : keepBackup(path, readFile(path), current.mode));
    }
    await writeFileAtomic(path, Buffer.from(base64, 'base64'), {
      mode: current?.mode,
      temporarySuffix: `.zarn-edit-${Date.now()}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}.tmp`,
      // The program that holds the file may be writing it.
      confirm,
      // The backup gets the permissions of the file too.
      replace: replaceFile && ((replaced, replacement) => replaceFile(replaced, replacement, backupPath)),
    });
    return { ok: true, mtimeMs: (await stat(path)).mtimeMs, ...(backupPath && { backupPath }) };
  } catch (error) {
    if (error instanceof Conflict) {
      return { ok: false, conflict: true, isGone: error.isGone, error: error.message };
    }
    const code = errorCode(error) ?? '';
    if (code === 'READ_ONLY') return { ok: false, error: `${errorMessage(error)}，无法保存` };
    // The temporary file was refused, so nothing holds the document.
    const isFolder = code !== 'EBUSY' && (error as NodeJS.ErrnoException).syscall === 'open';
    if (isFolder || ['ENOSPC', 'EROFS'].includes(code)) return { ok: false, error: failureText(error) };
    const isBusy = ['EBUSY', 'EPERM', 'EACCES'].includes(code);
    if (isBusy) return { ok: false, error: '文件正在被本地 PowerPoint/WPS 占用，请先关闭本地文件后再保存' };
    return { ok: false, error: '写入失败' };
  }
}

async function requireUnchanged(path: string, expectedMtimeMs: number | undefined): Promise<void> {
  if (expectedMtimeMs === undefined) return;
  const current = await stat(path).catch(() => undefined);
  if (!current) throw new Conflict('文件已不存在，保存被拒绝', true);
  if (current.mtimeMs !== expectedMtimeMs) throw new Conflict('文件已被外部修改，保存被拒绝', false);
}

function isBase64(text: string): boolean {
  const padding = text.endsWith('==') ? 2 : Number(text.endsWith('='));
  const digits = text.slice(0, text.length - padding);
  return digits.length % 4 !== 1 && !/[^A-Za-z\d+/]/.test(digits);
}

/** A failed backup doesn't prevent the save. */
async function keepBackup(
  path: string,
  content: Buffer | Promise<Buffer>,
  mode: number | undefined,
): Promise<string | undefined> {
  const backupPath = `${path}.bak`;
  try {
    await writeFileAtomic(backupPath, await content, { mode });
    return backupPath;
  } catch {
    return undefined;
  }
}

/** For what may be the only copy of somebody's work, so that no later backup replaces it. `store` fails if the path is taken. */
async function keepUnderFreeName(path: string, store: (backupPath: string) => Promise<void>): Promise<string> {
  const { dir, name, ext } = parse(path);
  for (let number = 1; ; number += 1) {
    const backupPath = join(dir, `${name} (${number})${ext}.bak`);
    try {
      await store(backupPath);
      return backupPath;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

/** Resolves the real path to write to. Symlinks are followed, but only within the allowed roots. */
async function findTarget(scope: FileScope, filePath: string): Promise<{ path: string } | { error: string }> {
  const { folders, hostPath, extraRoots } = scope;
  const path = resolveWorkspaceFilePath(folders, hostPath, filePath, extraRoots);
  if (!path) return { error: INVALID_PATH };
  const silence = await requireDrive(path).catch(errorMessage);
  if (silence) return { error: silence };
  await scope.admit(path);
  const existing = await realPath(path).catch(() => undefined);
  const folder = existing ?? (await realPath(folders.path.dirname(path)).catch(() => undefined));
  if (!folder) return { error: '文件所在的文件夹已被移动、改名或删除' };
  if (!(await isReallyInside(scope, folder))) return { error: INVALID_PATH };
  return { path: existing ?? folders.path.join(folder, folders.path.basename(path)) };
}
