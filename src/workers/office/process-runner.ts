import { type ChildProcess, spawn } from 'node:child_process';
import { SerialQueue } from '#shared/lib/async';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';
import type { Command, OfficeTools } from '#shell/platform/office';
import type { ReportState, Reporter } from './reporter.ts';

export interface RunOptions {
  timeoutMs?: number;
  signal?: AbortSignal;
  phase?: 'conversion';
  /** Ends the program even if the application is killed. Not needed on Windows. */
  isGuarded?: boolean;
  env?: NodeJS.ProcessEnv;
}

export interface RunResult {
  /** Null if a signal ended the process. */
  code: number | null;
  stdout: string;
  stderr: string;
}

type Tools = Pick<OfficeTools, 'childrenLeadGroups' | 'killTree'>;

const DEFAULT_TIMEOUT_MS = 90_000;
const KILL_TIMEOUT_MS = 5000;
/** Runs its arguments, and kills their process group once the standard input closes. */
const GUARD = 'exec 3<&0; (cat <&3; kill -KILL -$$) >/dev/null 2>&1 & exec "$@" 3<&- </dev/null';

/** Runs the worker's child processes one at a time, and reports the state of each to the core. */
export class ProcessRunner {
  readonly #tools: Tools;
  readonly #reporter: Reporter;
  readonly #chain = new SerialQueue();

  constructor(tools: Tools, reporter: Reporter) {
    this.#tools = tools;
    this.#reporter = reporter;
  }

  /** Resolves with any exit code. After a timeout or an abort it rejects, but only once the child has exited. */
  runOfficeProcess(command: Command, options: RunOptions = {}): Promise<RunResult> {
    return this.#chain.run(async () => {
      options.signal?.throwIfAborted();
      const [executable, args] = command;
      const report = this.#reporter.reportOfficeOperation('process', executable, options.phase);
      const { childrenLeadGroups } = this.#tools;
      const isGuarded = options.isGuarded && childrenLeadGroups;
      const [file, argv] = isGuarded ? ['sh', ['-c', GUARD, 'sh', executable, ...args]] : command;
      let child: ChildProcess;
      try {
        child = spawn(file, argv, {
          env: options.env,
          stdio: [isGuarded ? 'pipe' : 'ignore', 'pipe', 'pipe'],
          windowsHide: true,
          detached: childrenLeadGroups,
        });
      } catch (error) {
        report('end', executable);
        throw error;
      }
      if (child.pid) return this.#supervise(child, child.pid, report, options);
      const error = await new Promise<Error>((resolve) => child.once('error', resolve));
      report('end', JSON.stringify({ executable, error: error.message }));
      throw error;
    });
  }

  async #supervise(child: ChildProcess, pid: number, report: ReportState, options: RunOptions): Promise<RunResult> {
    const { timeoutMs = DEFAULT_TIMEOUT_MS, signal } = options;
    const executable = child.spawnfile;
    report('pid', executable, pid);
    const [stdout, stderr] = [collect(child.stdout), collect(child.stderr)];
    const end = { timedOut: false, aborted: false };
    let killing: Promise<void> | undefined;
    let unconfirmed: NodeJS.Timeout | undefined;

    const terminate = (reason: keyof typeof end) => {
      end[reason] = true;
      if (killing) return;
      unconfirmed = setTimeout(() => report('unconfirmed', executable, pid), KILL_TIMEOUT_MS);
      killing = this.#tools.killTree(pid);
    };
    const abort = () => terminate('aborted');
    const limit = setTimeout(() => terminate('timedOut'), timeoutMs);
    signal?.addEventListener('abort', abort);

    const code = await new Promise<number | null>((resolve) => child.once('close', resolve));
    clearTimeout(limit);
    clearTimeout(unconfirmed);
    signal?.removeEventListener('abort', abort);
    report('end', JSON.stringify({ executable, code, ...end }), pid);

    await killing;
    if (end.aborted) throw new Error(`${executable} 执行已取消，进程已退出`);
    if (end.timedOut) throw new Error(`${executable} 执行超时，进程已退出`);
    return { code, stdout: stdout(), stderr: stderr() };
  }
}

function collect(stream: NodeJS.ReadableStream | null): () => string {
  const chunks: Buffer[] = [];
  stream?.on('data', (chunk: Buffer) => chunks.push(chunk));
  return () => decodeRuntimeOutput(Buffer.concat(chunks));
}
