import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { delay } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { ProcessEntry } from '../../platform.ts';
import type { AutomationProcess } from '../office.ts';
import { deviceOf } from './native/drives.ts';
import { type ListedProcess, OpenProcess, listAllProcesses } from './native/processes.ts';
import { listMainWindows } from './native/windows.ts';

const KILL_TIMEOUT_MS = 5000;

interface Member {
  /** In milliseconds since 1970. */
  createdAt: number;
  hasEnded: boolean;
  terminate(): void;
  close(): void;
}

/** What `killTree` asks Windows. */
interface ProcessSystem {
  list(): Pick<ListedProcess, 'pid' | 'ppid'>[];
  /** Keeps the process's id from being reused until it is closed. */
  open(pid: number): Member | undefined;
  listWindows(): { has(pid: number): boolean };
}

const SYSTEM: ProcessSystem = {
  list: listAllProcesses,
  open: (pid) => OpenProcess.open(pid, 'terminate'),
  listWindows: listMainWindows,
};

/**
 * Kills a process and its descendants, and waits until they have ended. A descendant that shows a window is left alone:
 * it was opened for the user, who may have unsaved work in it. Never rejects.
 */
export async function killTree(pid: number, system = SYSTEM): Promise<void> {
  if (!(pid > 0)) return;
  const tree = new Map<number, Member>();
  try {
    tree.set(pid, system.open(pid) ?? exitedChild());
    const deadline = Date.now() + KILL_TIMEOUT_MS;
    do {
      // Repeated, because a member may start another process while the list is read.
      growTree(tree, system);
      const running = [...tree.values()].filter((member) => !member.hasEnded);
      if (running.length === 0) return;
      for (const member of running) member.terminate();
      await delay(10);
    } while (Date.now() < deadline);
  } catch {
    // Best effort: there is no other way to kill it.
  } finally {
    for (const member of tree.values()) member.close();
  }
}

/** Its children still name it as their parent. Its id may also have been used before this process started. */
function exitedChild(): Member {
  return { createdAt: Date.now() - process.uptime() * 1000, hasEnded: true, terminate() {}, close() {} };
}

function growTree(tree: Map<number, Member>, system: ProcessSystem): void {
  const listed = system.list();
  const windows = system.listWindows();
  let size: number;
  do {
    size = tree.size;
    for (const { pid, ppid } of listed) {
      const parent = tree.get(ppid);
      if (!parent || tree.has(pid) || windows.has(pid)) continue;
      const child = system.open(pid);
      // An older process is the child of an earlier one with the same id.
      if (child && child.createdAt >= parent.createdAt) tree.set(pid, child);
      else child?.close();
    }
  } while (tree.size > size);
}

/** The programs that run in a shell. Its console host is also its child, and ends the shell if it is killed. */
function listProcessChildren(shellPid: number): number[] {
  const startedAt = startOf(shellPid);
  return listAllProcesses()
    .filter(({ ppid, name }) => ppid === shellPid && name.toLowerCase() !== 'conhost.exe')
    .map(({ pid }) => pid)
    .filter((pid) => startOf(pid) >= startedAt);
}

export const hasProcessChildren = (shellPid: number) => listProcessChildren(shellPid).length > 0;

/** Not awaited: the user sees the result in the terminal. */
export function interruptProcessChildren(shellPid: number): void {
  for (const pid of listProcessChildren(shellPid)) void killTree(pid);
}

/** Returns NaN if the process can't be opened. */
function startOf(pid: number): number {
  const opened = OpenProcess.open(pid);
  const createdAt = opened?.createdAt ?? Number.NaN;
  opened?.close();
  return createdAt;
}

export function isAlive(pid: number): boolean {
  if (!(pid > 0)) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

function listByName(imageNames: string[]): ListedProcess[] {
  const names = new Set(imageNames.map((name) => name.toLowerCase()));
  return listAllProcesses().filter(({ name }) => names.has(name.toLowerCase()));
}

export async function listProcesses(...imageNames: string[]): Promise<ProcessEntry[]> {
  return listByName(imageNames).map(({ pid, ppid }) => {
    const program = OpenProcess.open(pid, 'read') ?? OpenProcess.open(pid);
    if (!program) return { pid, ppid, exe: '', cmd: '' };
    // An orphan keeps the id of its exited parent, which a later process may have been given.
    const isOrphan = startOf(ppid) > program.createdAt;
    const entry = { pid, ppid: isOrphan ? 0 : ppid, exe: program.path(), cmd: program.commandLine() };
    program.close();
    return entry;
  });
}

export function listOfficeProcesses(imageName: string): AutomationProcess[] {
  const windows = listMainWindows();
  return listByName([imageName]).flatMap(({ pid }) => {
    const program = OpenProcess.open(pid, 'read');
    if (!program) return [];
    const { createdAt } = program;
    const commandLine = program.commandLine();
    program.close();
    return { pid, createdAt, commandLine, hasWindow: windows.has(pid) };
  });
}

/**
 * Ends the processes whose program was below `root` and has been deleted or moved aside since, as an update does with
 * files in use. Windows can't finish removing such a file while its process lives. Returns what was done. Never rejects.
 */
export async function reapSoftdeleteHolders(root: string): Promise<string> {
  const folder = win32.resolve(root);
  // A drive's root would match every program on that drive.
  if (win32.dirname(folder) === folder) return '';
  try {
    return endHolders(folder).join('\n');
  } catch (error) {
    return errorMessage(error);
  }
}

function endHolders(folder: string): string[] {
  const drive = folder.slice(0, 2);
  const device = deviceOf(drive);
  if (!device) return [];
  const prefix = `${device}${folder.slice(2)}\\`.toLowerCase();
  return listAllProcesses().flatMap(({ pid }) => {
    const holder = pid === process.pid ? undefined : OpenProcess.open(pid, 'terminate');
    if (!holder) return [];
    try {
      const started = holder.path('device');
      const path = drive + started.slice(device.length);
      if (!started.toLowerCase().startsWith(prefix) || existsSync(path)) return [];
      holder.terminate();
      return [`ended pid=${pid} ${path}`];
    } finally {
      holder.close();
    }
  });
}
