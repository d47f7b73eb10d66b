import { type ChildProcess, spawn } from 'node:child_process';
import { withoutCoreSecrets } from '#core/base';
import { Deadline } from '#shared/lib/deadline';
import type { Platform } from '#shell';

/** A tool that prints more is ended. */
const MAX_OUTPUT_LENGTH = 4 * 1024 * 1024;
/** How long to wait for the output's end after an exit. A browser that the tool started may hold the pipes open. */
const DRAIN_MS = 1000;

export interface CommandOptions {
  timeoutMs: number;
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  stdinText?: string;
  signal?: AbortSignal;
  onStdoutChunk?(text: string): void;
  onStderrChunk?(text: string): void;
  /** Set it to false for a tool that starts the user's browser as its child. */
  killTreeOnTimeout?: boolean;
}

export interface CommandResult {
  /** Null after a timeout, an abort, a failed start or a signal. */
  code: number | null;
  stdout: string;
  stderr: string;
}

/** Never rejects. */
export type CommandRunner = (executable: string, args: string[], options: CommandOptions) => Promise<CommandResult>;

// A tool that waits for a sign-in would otherwise outlive the application.
const running = new Set<ChildProcess>();
process.once('exit', () => running.forEach((child) => child.kill('SIGKILL')));

export function spawnRunner(platform: Pick<Platform, 'childrenLeadGroups' | 'killTree'>): CommandRunner {
  return (executable, args, options) =>
    new Promise((resolve) => {
      const { cwd, timeoutMs, killTreeOnTimeout = true, signal } = options;
      const output = { stdout: '', stderr: '' };
      if (signal?.aborted) return resolve({ code: null, ...output });
      const env = withoutCoreSecrets(options.env);
      let child: ChildProcess;
      try {
        child = spawn(executable, args, { env, cwd, windowsHide: true, detached: platform.childrenLeadGroups });
      } catch {
        return resolve({ code: null, ...output });
      }
      running.add(child);

      const finish = (code: number | null) => {
        if (!running.delete(child)) return;
        deadline.clear();
        signal?.removeEventListener('abort', stop);
        resolve({ code, ...output });
      };
      const stop = () => {
        if (killTreeOnTimeout && child.pid) void platform.killTree(child.pid);
        else child.kill('SIGKILL');
        finish(null);
      };
      let deadline = new Deadline(timeoutMs, stop);
      signal?.addEventListener('abort', stop);
      const collect = (stream: keyof typeof output, text: string) => {
        if (!running.has(child)) return;
        output[stream] += text;
        if (output[stream].length > MAX_OUTPUT_LENGTH) return stop();
        try {
          if (stream === 'stdout') options.onStdoutChunk?.(text);
          else options.onStderrChunk?.(text);
        } catch {
          // A watcher's failure must not end the run.
        }
      };

      child.stdout?.setEncoding('utf8').on('data', (text: string) => collect('stdout', text));
      child.stderr?.setEncoding('utf8').on('data', (text: string) => collect('stderr', text));
      child.stdin?.on('error', () => undefined).end(options.stdinText);
      child.on('error', () => finish(null));
      child.on('close', finish);
      child.on('exit', (code) => {
        if (!running.has(child)) return;
        deadline.clear();
        deadline = new Deadline(DRAIN_MS, () => setImmediate(finish, code));
      });
    });
}
