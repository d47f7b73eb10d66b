import { spawn, type ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import type { Writable } from 'node:stream';
import { programCommand } from '#shared/agent/program-command';
import { withTimeout } from '#shared/lib/async';
import { BUILD_FLAVOR } from '#shared/lib/build-flavor';
import { errorMessage } from '#shared/lib/errors';
import { encodeFrame } from '#shared/lib/frame-codec';
import type { Platform } from '#shell';
import type { Log } from '../log/logger.ts';
import { OutputLines } from './output-lines.ts';

export interface RuntimeCommand {
  command: string;
  args: string[];
  /** The child's complete environment. */
  env: Record<string, string>;
  cwd?: string;
  /** With "frames", stdout is not logged and the caller reads it. */
  stdoutMode?: 'log' | 'frames';
  log: Pick<Log, 'info' | 'warn' | 'error'>;
  platform: Pick<Platform, 'childrenLeadGroups'>;
}

/** Spawns a child process. A failure to start is logged and emitted as the child's "error" event. */
export function spawnRuntime(options: RuntimeCommand): ChildProcessWithoutNullStreams {
  const { log } = options;
  const [command, args] =
    BUILD_FLAVOR === 'debug' ? programCommand(options.command, options.args) : [options.command, options.args];
  const child = spawn(command, args, {
    env: options.env,
    cwd: options.cwd,
    stdio: 'pipe',
    windowsHide: true,
    detached: options.platform.childrenLeadGroups,
  });
  const logLines = (stream: NodeJS.ReadableStream, tag: string) => {
    const lines = new OutputLines((line) => log.info(`${tag} ${line}`));
    stream.on('data', (chunk: Buffer) => lines.push(chunk));
    stream.on('end', () => lines.end());
  };
  logLines(child.stderr, '[runtime:err]');
  if (options.stdoutMode !== 'frames') logLines(child.stdout, '[runtime:out]');
  child.stdin.on('error', (error) => log.warn(`[runtime] 子进程 stdin 写入失败: ${error.message}`));
  child.on('error', (error) => log.error(`[runtime] 子进程启动失败: ${error.message}`));
  return child;
}

/** Sends secrets to a new child over stdin, which keeps them out of the process list and the environment. */
export function writeSecretsFrame(
  child: { stdin: Writable | null },
  secrets: object,
  log?: (text: string) => void,
): boolean {
  if (!child.stdin?.writable) {
    log?.('子进程 stdin 不可用，密钥包未下发（回退 env 形态）');
    return false;
  }
  try {
    child.stdin.write(encodeFrame(secrets));
    return true;
  } catch (error) {
    log?.(`密钥包写入失败: ${errorMessage(error)}`);
    return false;
  }
}

/** Resolves when the child exits or fails to start, or on timeout. */
export async function waitForExit(child: ChildProcess, timeoutMs: number): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  // `once` rejects on the child's "error" event.
  const exit = (signal: AbortSignal) => once(child, 'exit', { signal }).catch(() => undefined);
  await withTimeout(exit, timeoutMs, () => undefined);
}
