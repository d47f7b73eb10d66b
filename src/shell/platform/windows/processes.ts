import type { ProcessEntry } from '../../platform.ts';
import { runTool, toolOutput } from '../run-tool.ts';
import { powershellArgs, psLiteral } from './powershell.ts';

const LIST_TIMEOUT_MS = 8000;
const KILL_TIMEOUT_MS = 5000;
const SOFTDELETE_TIMEOUT_MS = 20_000;
const NOT_FOUND = 128;

export function killTreeArgs(pid: number): string[] {
  return ['/pid', String(pid), '/t', '/f'];
}

export async function killTree(pid: number): Promise<void> {
  if (!(pid > 0)) return;
  try {
    // A bare name would be looked up in the working folder first.
    const taskkill = `${process.env.SystemRoot ?? 'C:\\Windows'}\\System32\\taskkill.exe`;
    const { code } = await runTool(taskkill, killTreeArgs(pid), { timeoutMs: KILL_TIMEOUT_MS });
    if (code !== NOT_FOUND) return;
    const coreStartedAt = Math.floor(Date.now() - process.uptime() * 1000);
    await runTool('powershell.exe', powershellArgs(endOrphansScript(pid, coreStartedAt)), {
      timeoutMs: KILL_TIMEOUT_MS,
    });
  } catch {
    // Best effort: there is no other way to kill it.
  }
}

/**
 * Orphans keep the id of their exited parent. The id may have been used by an earlier process, so children created
 * before `since` are spared.
 */
export function endOrphansScript(parentPid: number, since: number): string {
  return (
    `Get-CimInstance Win32_Process -Filter 'ParentProcessId=${parentPid}' | ` +
    `Where-Object CreationDate -ge ([DateTimeOffset]::FromUnixTimeMilliseconds(${since}).LocalDateTime) | ` +
    'ForEach-Object { taskkill /PID $_.ProcessId /T /F *> $null }'
  );
}

/** Never rejects. */
export async function reapSoftdeleteHolders(root: string, script: string): Promise<string> {
  const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-File', script, '-Root', root];
  try {
    const { stdout, stderr } = await runTool('powershell.exe', args, { timeoutMs: SOFTDELETE_TIMEOUT_MS });
    return [stdout.trim(), stderr.trim()].filter(Boolean).join('\n');
  } catch {
    return '';
  }
}

export function isAlive(pid: number): boolean {
  if (!(pid > 0)) return false;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

export async function listProcesses(...imageNames: string[]): Promise<ProcessEntry[]> {
  const args = powershellArgs(processListScript(imageNames));
  return parseProcessList(await toolOutput('powershell.exe', args, { timeoutMs: LIST_TIMEOUT_MS }));
}

export function processListScript(imageNames: string[]): string {
  const filter = imageNames.map((name) => `Name='${name.replaceAll("'", "''")}'`).join(' OR ');
  return (
    `Get-CimInstance Win32_Process -Filter ${psLiteral(filter)} | ` +
    'Select-Object ProcessId,ParentProcessId,CreationDate,ExecutablePath,CommandLine | ConvertTo-Json -Compress'
  );
}

export function parseProcessList(output: string): ProcessEntry[] {
  if (!output.trim()) return [];
  const parsed: unknown = JSON.parse(output);
  // A single process is printed as an object instead of an array.
  const items = (Array.isArray(parsed) ? parsed : [parsed]) as (Record<string, unknown> | null)[];
  // PowerShell prints a date as "/Date(MILLISECONDS)/".
  const startOf = (item: Record<string, unknown> | null) => Number(/\d+/.exec(String(item?.CreationDate))?.[0]);
  const starts = new Map(items.map((item) => [item?.ProcessId, startOf(item)]));
  return items.flatMap((item) => {
    if (typeof item?.ProcessId !== 'number') return [];
    const text = (value: unknown) => (typeof value === 'string' ? value : '');
    const parent = typeof item.ParentProcessId === 'number' ? item.ParentProcessId : 0;
    // An orphan keeps the id of its exited parent, which a later process may have been given.
    const isReused = (starts.get(parent) ?? 0) > startOf(item);
    return {
      pid: item.ProcessId,
      ppid: isReused ? 0 : parent,
      exe: text(item.ExecutablePath),
      cmd: text(item.CommandLine),
    };
  });
}
