/*
 * Keeps a CPU profile running in the inspector and, after a stall, stops it, logs its most
 * frequent stacks and starts a new one. start opens the session; capture and a rotation timer each
 * stop and restart the profile. They share the session and the sampling flag: whichever clears the
 * flag first owns the stop, and the other returns without doing anything. A failed restart
 * releases the session, which ends profiling until start is called again, whereas stop rules out a
 * later start.
 */
import type { Profiler } from 'node:inspector';
import type { Log } from '#core/base';
import { SerialQueue, throwTimeout, withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { summarizeCpuProfile } from './cpu-profile.ts';
import { type ProfilerCommand, type ProfilerSession, openProfilerSession } from './profiler-session.ts';

export interface LoopProfilerOptions {
  logger: Pick<Log, 'warn'>;
  maxStacks?: number;
  rotateMs?: number;
  createSession?(): ProfilerSession;
  postTimeoutMs?: number;
}

const MAX_STACKS = 3;
const ROTATE_MS = 60_000;
const INSPECTOR_POST_TIMEOUT_MS = 5000;

/**
 * Profiling is on by default; 0, false and off disable it, in upper or lower case and with
 * surrounding spaces.
 */
export function loopProfilerEnabled(): boolean {
  return !['0', 'false', 'off'].includes((process.env.ZARN_LOOP_PROFILE ?? '').trim().toLowerCase());
}

/** Samples the event loop continuously, so that the cause of a stall can be reported afterwards. */
export class LoopProfiler {
  readonly #logger: Pick<Log, 'warn'>;
  readonly #maxStacks: number;
  readonly #rotateMs: number;
  readonly #createSession: () => ProfilerSession;
  readonly #postTimeoutMs: number;
  /**
   * Two captures requested together run in turn, so the second finds the profile that the first
   * restarted.
   */
  readonly #captures = new SerialQueue();
  #session: ProfilerSession | undefined;
  #isSampling = false;
  #isDisposed = false;
  #rotation: NodeJS.Timeout | undefined;

  constructor(options: LoopProfilerOptions) {
    this.#logger = options.logger;
    this.#maxStacks = Math.max(1, options.maxStacks ?? MAX_STACKS);
    this.#rotateMs = Math.max(1000, options.rotateMs ?? ROTATE_MS);
    this.#createSession = options.createSession ?? openProfilerSession;
    this.#postTimeoutMs = Math.max(10, options.postTimeoutMs ?? INSPECTOR_POST_TIMEOUT_MS);
  }

  async start(): Promise<void> {
    if (this.#session || this.#isDisposed) return;
    const session = this.#createSession();
    // Set before the first await, so that a second start call returns early instead of opening
    // another session.
    this.#session = session;
    try {
      session.connect();
      await this.#post(session, 'Profiler.enable');
      await this.#post(session, 'Profiler.start');
      this.#markSampling();
    } catch (error) {
      // Stopping during startup can make a pending command fail, which is no reason for a warning.
      if (this.#isDisposed) return;
      this.#logger.warn(`[loop-profile] 采样启动失败: ${errorMessage(error)}`);
      this.#release();
    }
  }

  /** Logs the most frequent stacks of the last `blockedMs`. */
  capture(blockedMs: number): Promise<void> {
    return this.#captures.run(async () => {
      const session = this.#session;
      if (!session || !this.#isSampling) return;
      // Cleared before the await, so that a rotation due meanwhile does not send a second stop.
      this.#isSampling = false;
      try {
        const { profile } = (await this.#post(session, 'Profiler.stop')) as { profile?: Profiler.Profile };
        this.#logger.warn(`[loop-profile] ${profile ? this.#describe(profile, blockedMs) : NO_PROFILE}`);
      } catch (error) {
        this.#logger.warn(`[loop-profile] 取 profile 失败: ${errorMessage(error)}`);
      }
      // Runs after a failed stop as well, so one timeout does not end sampling.
      await this.#restart();
    });
  }

  stop(): void {
    this.#isDisposed = true;
    this.#release();
  }

  #describe(profile: Profiler.Profile, blockedMs: number): string {
    const { profileMs, windowSamples, top } = summarizeCpuProfile(profile, blockedMs, this.#maxStacks);
    const stacks = top.map(({ frames, pct }) => `${frames} ${pct}%`).join(' ; ');
    return `blocked=${Math.round(blockedMs)}ms profileMs=${profileMs} windowSamples=${windowSamples} top=[${stacks}]`;
  }

  /** Starts a new profile to keep memory use bounded. */
  async #rotate(): Promise<void> {
    const session = this.#session;
    if (!session || !this.#isSampling) return;
    this.#isSampling = false;
    try {
      await this.#post(session, 'Profiler.stop');
    } catch {
      this.#release();
      return;
    }
    await this.#restart();
  }

  async #restart(): Promise<void> {
    if (!this.#session) return;
    try {
      await this.#post(this.#session, 'Profiler.start');
      this.#markSampling();
    } catch {
      this.#release();
    }
  }

  #markSampling(): void {
    // stop may have released the session while the start command was pending; a timer set now
    // would outlive it.
    if (!this.#session) return;
    this.#isSampling = true;
    // A new profile gets a full rotation period, whether a capture or a rotation started it.
    clearTimeout(this.#rotation);
    this.#rotation = setTimeout(() => void this.#rotate(), this.#rotateMs).unref();
  }

  #release(): void {
    const session = this.#session;
    this.#session = undefined;
    this.#isSampling = false;
    clearTimeout(this.#rotation);
    try {
      session?.disconnect();
    } catch {
      // The session is discarded either way.
    }
  }

  #post(session: ProfilerSession, command: ProfilerCommand): Promise<object> {
    return postInspector(session, command, this.#postTimeoutMs);
  }
}

const NO_PROFILE = '取 profile 失败: 返回结构异常（无 profile 字段），本次阻塞窗口无采样';

function postInspector(session: ProfilerSession, command: ProfilerCommand, timeoutMs: number): Promise<object> {
  const response = new Promise<object>((resolve, reject) => {
    // A reply without a result becomes an empty object, which capture reports as a missing
    // profile.
    session.post(command, (error, result = {}) => (error ? reject(error) : resolve(result)));
  });
  return withTimeout(response, timeoutMs, throwTimeout(`${command} 超时（${timeoutMs}ms 未回调）`));
}
