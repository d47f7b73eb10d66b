import { execFile } from 'node:child_process';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';

export interface ToolResult {
  code: number;
  stdout: string;
  stderr: string;
}

export interface ToolOptions {
  cwd?: string;
  input?: string;
  /** Omit or pass 0 for no timeout. */
  timeoutMs?: number;
  signal?: AbortSignal;
  /** What the tool gets when `signal` aborts or the time is up. */
  killSignal?: NodeJS.Signals;
}

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;

/** Runs a system tool and resolves with any exit code. Rejects if it can't start, is aborted or exceeds a limit. */
export function runTool(command: string, args: string[], options: ToolOptions = {}): Promise<ToolResult> {
  return new Promise((resolve, reject) => {
    const limits = {
      cwd: options.cwd,
      timeout: options.timeoutMs,
      signal: options.signal,
      killSignal: options.killSignal,
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
    };
    const tool = execFile(command, args, { ...limits, encoding: 'buffer' }, (error, stdout, stderr) => {
      const code = error ? error.code : 0;
      if (typeof code === 'number')
        resolve({ code, stdout: decodeRuntimeOutput(stdout), stderr: decodeRuntimeOutput(stderr) });
      else reject(error);
    });
    // A tool may exit without reading stdin; its exit code reports the outcome.
    tool.stdin?.on('error', () => undefined);
    tool.stdin?.end(options.input);
  });
}

/** Returns a tool's stdout. Throws on a non-zero exit code. */
export async function toolOutput(command: string, args: string[], options?: ToolOptions): Promise<string> {
  const { code, stdout, stderr } = await runTool(command, args, options);
  if (code !== 0) throw new Error(stderr.trim() || `${command} ended with code ${code}`);
  return stdout;
}
