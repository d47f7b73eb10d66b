import type { ProcessEntry } from '../../platform.ts';
import { runTool, toolOutput } from '../run-tool.ts';
import { powershellArgs, psLiteral } from './powershell.ts';

const LIST_LIMIT_MS = 8000;

export function killTreeArgs(pid: number): string[] {
  return ['/pid', String(pid), '/t', '/f'];
}

export async function killTree(pid: number): Promise<void> {
  if (!(pid > 0)) return;
  // It also fails for a process that has already gone.
  await runTool('taskkill', killTreeArgs(pid)).catch(() => undefined);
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
  return parseProcessList(await toolOutput('powershell.exe', args, { timeoutMs: LIST_LIMIT_MS }));
}

export function processListScript(imageNames: string[]): string {
  const filter = imageNames.map((name) => `Name='${name.replaceAll("'", "''")}'`).join(' OR ');
  return (
    `Get-CimInstance Win32_Process -Filter ${psLiteral(filter)} | ` +
    'Select-Object ProcessId,ParentProcessId,ExecutablePath,CommandLine | ConvertTo-Json -Compress'
  );
}

export function parseProcessList(output: string): ProcessEntry[] {
  if (!output.trim()) return [];
  const parsed: unknown = JSON.parse(output);
  // A single process is printed without a list around it.
  const items = (Array.isArray(parsed) ? parsed : [parsed]) as (Record<string, unknown> | null)[];
  return items.flatMap((item) => {
    if (typeof item?.ProcessId !== 'number') return [];
    const text = (value: unknown) => (typeof value === 'string' ? value : '');
    return {
      pid: item.ProcessId,
      ppid: typeof item.ParentProcessId === 'number' ? item.ParentProcessId : 0,
      exe: text(item.ExecutablePath),
      cmd: text(item.CommandLine),
    };
  });
}
