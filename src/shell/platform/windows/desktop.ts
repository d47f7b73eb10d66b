import { stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { pathToFileURL } from 'node:url';
import { withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { deviceOf } from './native/drives.ts';
import { callInThread } from './thread/call-in-thread.ts';

const NO_PROGRAM = 1155;
const DRIVE_TIMEOUT_MS = 1000;

/** Opens a file, folder or URL with the program that is registered for it. */
export async function openWithDesktop(target: string): Promise<void> {
  const { code } = await callInThread('execute', { file: target });
  if (code === 0) return;
  const reason = code === NO_PROGRAM ? '系统中没有能打开它的程序' : `错误 ${code}`;
  throw new ZarnError(`无法打开：${reason}`, 'OPEN_FAILED');
}

export async function showInFolder(path: string): Promise<void> {
  const explorer = win32.join(process.env.SystemRoot || 'C:\\Windows', 'explorer.exe');
  await callInThread('execute', { file: explorer, parameters: `/select,"${path}"` });
}

export async function readClipboardUriList(): Promise<string> {
  const paths = await callInThread('readClipboardFiles');
  return paths.map((path) => pathToFileURL(path).href).join('\n');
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
