import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { type Log, type RuntimeCommand, spawnRuntime, waitForExit, writeSecretsFrame } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import type { Platform } from '#shell';

/** An exit within this time after starting counts as a quick exit. */
const QUICK_EXIT_MS = 60_000;
const BACKOFF_MS = 5_000;
const MAX_BACKOFF_MS = 60_000;
const EXIT_TIMEOUT_MS = 5_000;
const HINT_AFTER_QUICK_EXITS = 3;

export type ChildRole = 'agent' | 'gateway';
const NAMES: Record<ChildRole, string> = { agent: 'AgentServer', gateway: 'gateway' };

export interface ChildLaunch extends Omit<RuntimeCommand, 'log' | 'platform'> {
  /** The first frame written to the child's stdin. */
  secrets: object;
}

export interface SupervisedChildDeps {
  role: ChildRole;
  log: Log;
  platform: Platform;
  /** Called before each spawn to build the launch options. */
  launch(): Promise<ChildLaunch>;
  /** Called when the process exits unexpectedly. */
  onExit(): void;
}

interface Running {
  child: ChildProcessWithoutNullStreams;
  startedAt: number;
  ended: AbortController;
}

/** Runs at most one instance of a child process and tracks a restart backoff for repeated quick exits. */
export class SupervisedChild {
  readonly #deps: SupervisedChildDeps;
  readonly #queue = new SerialQueue();
  #running: Running | undefined;
  #quickExits = 0;
  #startableAt = 0;

  constructor(deps: SupervisedChildDeps) {
    this.#deps = deps;
  }

  get child(): ChildProcessWithoutNullStreams | undefined {
    return this.#running?.child;
  }

  /** Aborts when the running process exits or is stopped. */
  get ended(): AbortSignal | undefined {
    return this.#running?.ended.signal;
  }

  /** Whether the last few starts all ended in a quick exit. */
  get isCrashLooping(): boolean {
    return this.#quickExits >= HINT_AFTER_QUICK_EXITS;
  }

  /** The remaining restart backoff. */
  msUntilStartable(): number {
    return this.#running ? 0 : Math.max(0, this.#startableAt - performance.now());
  }

  /** Rejects if the process can't be spawned. Does nothing if it is already running or the signal has aborted. */
  start(signal: AbortSignal): Promise<void> {
    return this.#queue.run(async () => {
      if (signal.aborted || this.#running) return;
      const startedAt = performance.now();
      try {
        await this.#spawn(startedAt, signal);
      } catch (error) {
        this.#running = undefined;
        this.#countExit(startedAt);
        throw error;
      }
    });
  }

  /** Kills the process tree. */
  stop(): Promise<void> {
    return this.#queue.run(async () => {
      const child = this.child;
      this.#running?.ended.abort();
      this.#running = undefined;
      this.#quickExits = 0;
      this.#startableAt = 0;
      if (!child?.pid) return;
      const { role, log, platform } = this.#deps;
      log.info(`[dovrin] 停止 ${NAMES[role]} 子进程 (pid=${child.pid})…`);
      await platform.killTree(child.pid);
      await waitForExit(child, EXIT_TIMEOUT_MS);
    });
  }

  async #spawn(startedAt: number, signal: AbortSignal): Promise<void> {
    const { role, log, platform, launch } = this.#deps;
    const { secrets, ...command } = await launch();
    if (signal.aborted) return;
    log.info(`[dovrin] spawn ${NAMES[role]}: ${command.command} ${command.args.join(' ')}`);
    const child = spawnRuntime({ ...command, log, platform });
    const running: Running = { child, startedAt, ended: new AbortController() };
    this.#running = running;
    child.once('exit', (code, killedBy) => this.#handleExit(running, code ?? killedBy));
    // Written synchronously so that it precedes any other write to the child's stdin.
    if (writeSecretsFrame(child, secrets, (text) => log.warn(`[dovrin] ${text}`))) {
      log.info(`[dovrin] 密钥包已下发 which=${role} keys=${Object.keys(secrets).join(',')}`);
    }
    await once(child, 'spawn');
  }

  #handleExit(running: Running, code: number | string | null): void {
    running.ended.abort();
    if (this.#running !== running) return;
    this.#running = undefined;
    this.#countExit(running.startedAt);
    const { role, log, platform, onExit } = this.#deps;
    // Otherwise the tools it spawned would keep running.
    void platform.killTree(running.child.pid!);
    log.warn(
      `[dovrin] ${NAMES[role]} 子进程退出 code=${code}（存活 ${Math.round(performance.now() - running.startedAt)}ms，` +
        `连续秒退 ${this.#quickExits} 次；${Math.round(this.msUntilStartable() / 1000)}s 后重拉）`,
    );
    if (this.#quickExits === HINT_AFTER_QUICK_EXITS) {
      log.warn(
        `[dovrin] ${NAMES[role]} 连续 ${HINT_AFTER_QUICK_EXITS} 次秒退：多为确定性的启动失败，` +
          '启动期错误见 REZUVEVOVIZ_LOG_DIR 当日目录下的 rezuvevoviz_exe_error.log' +
          '（未设置该变量时在 ~/.rezuvevoviz/logs/ 下）；源码形态的 Python 环境为空时，运行 uv sync 重新同步依赖',
      );
    }
    onExit();
  }

  /** No backoff after the first quick exit, then exponential backoff. */
  #countExit(startedAt: number): void {
    this.#quickExits = performance.now() - startedAt < QUICK_EXIT_MS ? this.#quickExits + 1 : 0;
    const backoff = this.#quickExits < 2 ? 0 : BACKOFF_MS * 2 ** (this.#quickExits - 2);
    this.#startableAt = performance.now() + Math.min(backoff, MAX_BACKOFF_MS);
  }
}
