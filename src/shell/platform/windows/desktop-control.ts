/*
 * Runs a program elevated until it exits, and looks up a process's main window.
 */
import { listMainWindows } from './native/windows.ts';
import { callInThread } from './thread/call-in-thread.ts';

export async function runElevated(program: string, argument: string): Promise<boolean> {
  const result = await callInThread('execute', {
    file: program,
    parameters: argument,
    isElevated: true,
    waitsForExit: true,
  });
  // Without an exit code in the result, the run counts as failed.
  return 'exitCode' in result && result.exitCode === 0;
}

export async function windowHandle(pid: number): Promise<string | undefined> {
  return listMainWindows().get(pid)?.toString();
}
