import { runTool, toolOutput } from '../run-tool.ts';
import { powershellArgs, psLiteral } from './powershell.ts';

const HANDLE_TIMEOUT_MS = 5000;

export function runElevatedScript(program: string, argument: string): string {
  const start = `Start-Process -FilePath ${psLiteral(program)} -ArgumentList ${psLiteral(argument)}`;
  return `(${start} -Verb RunAs -Wait -PassThru).ExitCode`;
}

export async function runElevated(program: string, argument: string): Promise<boolean> {
  const { code, stdout } = await runTool('powershell.exe', powershellArgs(runElevatedScript(program, argument)));
  return code === 0 && stdout.trim().split(/\s+/).at(-1) === '0';
}

export async function windowHandle(pid: number): Promise<string | undefined> {
  const args = powershellArgs(`(Get-Process -Id ${pid}).MainWindowHandle.ToInt64()`);
  return /^[1-9]\d*$/.exec((await toolOutput('powershell.exe', args, { timeoutMs: HANDLE_TIMEOUT_MS })).trim())?.[0];
}
