import { closeSync, openSync, readdirSync, readFileSync, readlinkSync, readSync } from 'node:fs';
import { basename } from 'node:path';
import { delay } from '#shared/lib/async';
import type { ProcessEntry } from '../../platform.ts';

interface ProcessState {
  pid: number;
  state: string;
  ppid: number;
  group: number;
  session: number;
}

const KILL_TIMEOUT_MS = 3000;

/** Returns undefined if the process no longer exists. */
function readState(pid: number): ProcessState | undefined {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The program name is in parentheses and may itself contain them.
    const [state, ppid, group, session] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    return { pid, state: state!, ppid: Number(ppid), group: Number(group), session: Number(session) };
  } catch {
    return undefined;
  }
}

function listStates(): ProcessState[] {
  return readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((name) => readState(Number(name)))
    .filter((state) => state !== undefined);
}

/** A zombie has exited and is only waiting to be reaped. */
function isRunning(state: ProcessState | undefined): boolean {
  return state !== undefined && state.state !== 'Z' && state.state !== 'X';
}

export function isAlive(pid: number): boolean {
  return pid > 0 && isRunning(readState(pid));
}

/**
 * Adds all descendants of its members to `tree`. An orphan is reparented to init, but its group and session still
 * identify its ancestor.
 */
function growTree(tree: Set<number>, states: ProcessState[]): void {
  let size: number;
  do {
    size = tree.size;
    for (const { pid, ppid, group, session } of states) {
      if (tree.has(ppid) || tree.has(group) || tree.has(session)) tree.add(pid);
    }
  } while (tree.size > size);
}

export function hasProcessChildren(shellPid: number): boolean {
  return listStates().some((state) => state.ppid === shellPid && isRunning(state));
}

export async function killTree(pid: number): Promise<void> {
  if (!(pid > 0)) return;
  const tree = new Set([pid]);
  const deadline = Date.now() + KILL_TIMEOUT_MS;
  // Repeat, because a member may spawn another process while the list is read.
  while (Date.now() < deadline) {
    const states = listStates();
    growTree(tree, states);
    const running = states.filter((state) => tree.has(state.pid) && isRunning(state));
    if (running.length === 0) return;
    for (const member of running) kill(member.pid);
    await delay(5);
  }
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has already exited or belongs to another user.
  }
}

export async function listProcesses(...imageNames: string[]): Promise<ProcessEntry[]> {
  return listStates()
    .filter(isRunning)
    .flatMap(({ pid, ppid }) => {
      const args = readCommandLine(pid);
      const exe = imageNames.includes(basename(args[1] ?? '')) && isScriptRun(args) ? args[1]! : executableOf(pid);
      return imageNames.includes(basename(exe)) ? [{ pid, ppid, exe, cmd: args.join(' ') }] : [];
    });
}

/** A script with a shebang runs as its interpreter, with the script's path as the first argument. */
function isScriptRun([interpreter, script]: string[]): boolean {
  try {
    const shebang = Buffer.from(`#!${interpreter}`);
    const start = Buffer.alloc(shebang.length);
    const file = openSync(script!, 'r');
    readSync(file, start);
    closeSync(file);
    return start.equals(shebang);
  } catch {
    return false;
  }
}

function readCommandLine(pid: number): string[] {
  try {
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').slice(0, -1);
  } catch {
    return [];
  }
}

/** Returns an empty string for kernel threads and other users' processes. */
function executableOf(pid: number): string {
  try {
    return readlinkSync(`/proc/${pid}/exe`).replace(/ \(deleted\)$/, '');
  } catch {
    return '';
  }
}
