import { spawn } from 'node:child_process';
import { buffer } from 'node:stream/consumers';
import { decodeOutput } from '#shared/decode-output';

export interface ToolResult {
  code: number;
  stdout: string;
  stderr: string;
}

export interface ToolOptions {
  input?: string;
  /** Without a limit the tool may wait for the user. */
  timeoutMs?: number;
}

/** Runs a tool of the system to its end; fails when it can't start, is ended by a signal or runs out of time. */
export async function runTool(command: string, args: string[], options: ToolOptions = {}): Promise<ToolResult> {
  const child = spawn(command, args, { stdio: 'pipe', windowsHide: true });
  const ended = new Promise<number>((resolve, reject) => {
    child.on('error', reject);
    child.on('close', (code, signal) => {
      if (code === null) reject(new Error(`${command} was ended by ${signal}`));
      else resolve(code);
    });
  });
  const timer = options.timeoutMs === undefined ? undefined : setTimeout(() => child.kill('SIGKILL'), options.timeoutMs);
  // A tool may end without reading its input; its exit code tells what happened.
  child.stdin.on('error', () => undefined);
  child.stdin.end(options.input);
  try {
    const [code, stdout, stderr] = await Promise.all([ended, buffer(child.stdout), buffer(child.stderr)]);
    return { code, stdout: decodeOutput(stdout), stderr: decodeOutput(stderr) };
  } finally {
    clearTimeout(timer);
  }
}
