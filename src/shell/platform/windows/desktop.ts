import { stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { deviceOf } from './native/drives.ts';
import { systemProgram } from './system-program.ts';
import { callInThread } from './thread/call-in-thread.ts';

const NO_PROGRAM = 1155;
const DRIVE_TIMEOUT_MS = 1000;
/** Files may have longer paths, but the desktop and many programs can't open them. */
const MAX_PATH_LENGTH = 259;

/**
 * Opens a file or folder. Windows prefers a program whose name only adds the extension: instead of the folder "notes", it
 * would start the "notes.exe" beside it.
 */
export async function openPath(path: string): Promise<void> {
  const isFolder = await stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );
  const hasExtension = win32.basename(path).includes('.');
  await openWithDesktop(isFolder ? win32.join(path, '\\') : hasExtension ? path : `${path}.`);
}

/** Opens a file, folder or URL with the program that is registered for it. */
export async function openWithDesktop(target: string): Promise<void> {
  const { code } = await callInThread('execute', { file: target });
  if (code === 0) return;
  throw new ZarnError(`无法打开：${reasonOf(code, target)}`, 'OPEN_FAILED');
}

function reasonOf(code: number, target: string): string {
  if (code === NO_PROGRAM) return '系统中没有能打开它的程序';
  const isTooLong = win32.isAbsolute(target) && target.length > MAX_PATH_LENGTH;
  return isTooLong ? `路径超过 ${MAX_PATH_LENGTH} 个字符，请先移到上级文件夹` : `错误 ${code}`;
}

export async function showInFolder(path: string): Promise<void> {
  await callInThread('execute', { file: systemProgram('explorer.exe'), parameters: `/select,"${path}"` });
}

/** Lists the drives that can be opened. An empty card reader or disc drive can't. */
export async function listDrives(): Promise<string[]> {
  const drives = Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:`);
  const isShown = await Promise.all(drives.map(canOpen));
  return drives.filter((_, index) => isShown[index]).map((drive) => `${drive}\\`);
}

async function canOpen(drive: string): Promise<boolean> {
  const device = deviceOf(drive);
  if (!device) return false;
  // The devices of network drives contain ";Z:". Checking a disconnected one takes many seconds.
  if (device.includes(`\\;${drive}`)) return true;
  const isFolder = stat(`${drive}\\`).then(
    (found) => found.isDirectory(),
    () => false,
  );
  // A sleeping disk takes seconds to answer.
  return withTimeout(isFolder, DRIVE_TIMEOUT_MS, () => true);
}
