/*
 * Supplies the terminal with its Windows parts: a cmd.exe set to UTF-8, small command files under
 * Unix names, the PATH stored in the registry, the usual tool folders and a drive letter for a
 * network folder. `createWindowsTerminalTools` gathers them from the given environment. The tool
 * folders are worked out at that moment, while the registry is read and a drive is added only when
 * the caller asks.
 */
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { win32 } from 'node:path';
import { isNetworkPath } from '#shared/files/preview-paths';
import type { TerminalTools } from '../../platform.ts';
import { addDrive, removeDrive } from './native/drives.ts';
import { readText } from './native/registry.ts';
import { hasProcessChildren, interruptProcessChildren } from './processes.ts';
import { systemProgram } from './system-program.ts';

const PATH_KEYS = ['HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment', 'HKCU\\Environment'];

/** Emulates common Unix commands. */
const ALIASES = {
  'ls.cmd': '@echo off\r\ndir %*\r\n',
  'll.cmd': '@echo off\r\ndir %*\r\n',
  'cat.cmd': '@echo off\r\ntype %*\r\n',
  'which.cmd': '@echo off\r\nwhere %*\r\n',
  'pwd.cmd': '@echo off\r\ncd\r\n',
  'clear.cmd': '@echo off\r\n',
  'open.cmd': '@echo off\r\nstart "" %*\r\n',
};

export function createWindowsTerminalTools(env: NodeJS.ProcessEnv): TerminalTools {
  return {
    // Switch to the UTF-8 code page; otherwise programs write in the locale's encoding.
    resolveWorkspaceShell: () => ({
      program: env.ComSpec || systemProgram('System32\\cmd.exe', env),
      args: ['/k', `${systemProgram('System32\\chcp.com', env)} 65001>nul`],
    }),
    mountFolder,
    readStoredPath,
    wellKnownToolDirs: wellKnownToolDirs(env, homedir()),
    aliases: ALIASES,
    variables: { PATHEXT: env.PATHEXT || '.COM;.EXE;.BAT;.CMD;.VBS;.JS;.MSC' },
    hasProcessChildren,
    interruptProcessChildren,
  };
}

/** cmd.exe would stand in Windows' own folder instead of one on a server, and work there. */
async function mountFolder(folder: string): Promise<{ path: string; release(): void } | undefined> {
  const drive = isNetworkPath(folder) ? addDrive(folder) : undefined;
  if (!drive) return undefined;
  // The backslash matters: a drive letter with only a colon means the current folder of that
  // drive, not its root.
  const mounted = { path: `${drive}\\`, release: () => removeDrive(drive, folder) };
  // The new drive may still lead nowhere. It is then released at once, so that a caller who gets
  // undefined has nothing to clean up.
  if (await stat(mounted.path).catch(() => undefined)) return mounted;
  mounted.release();
  return undefined;
}

export function wellKnownToolDirs({ LOCALAPPDATA, APPDATA }: NodeJS.ProcessEnv, home: string): string[] {
  // Gives a list of one or none, so that spreading it drops the entry. An undefined base would
  // make `win32.join` throw, and an empty one would yield a relative path such as `npm`.
  const below = (folder: string | undefined, ...path: string[]) =>
    folder?.trim() ? [win32.join(folder, ...path)] : [];
  return [
    'C:\\Program Files\\Git\\cmd',
    'C:\\Program Files\\Git\\bin',
    'C:\\Program Files\\nodejs',
    ...below(LOCALAPPDATA, 'Programs', 'Git', 'cmd'),
    ...below(LOCALAPPDATA, 'Programs', 'Microsoft VS Code', 'bin'),
    ...below(APPDATA, 'npm'),
    ...below(home, 'AppData', 'Local', 'Programs', 'Python', 'Python312'),
    ...below(home, 'AppData', 'Local', 'Programs', 'Python', 'Python311'),
    ...below(home, 'AppData', 'Roaming', 'Python', 'Python312', 'Scripts'),
  ];
}

/** The machine PATH comes before the user's, as Windows orders them. */
function readStoredPath(): string {
  // A value that is missing or empty is dropped, so it leaves no empty entry between semicolons.
  return PATH_KEYS.map((key) => readText(key, 'Path'))
    .filter(Boolean)
    .join(';');
}
