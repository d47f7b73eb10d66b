import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { type UserArea, type UserScope, formatError } from '#core/base';
import { AGENT_WORKSPACE_DIR } from '#shared/agent/agent-files';
import type { FrameworkHealth, RuntimeHealth, SetupProgress } from '#shared/agent/runtime';
import { SerialQueue, delay, withTimeout } from '#shared/lib/async';
import { failureText } from '#shared/lib/errors';
import type { AgentControl } from './contract.ts';
import { HealthRecord } from './health-record.ts';
import { resolveLaunchForm } from './process/launch-form.ts';
import { DovrinProcessRuntime, type ProcessRuntimeDeps, type StopOptions } from './process/process-runtime.ts';
import type { OstrumRuntime } from './sidecar/ostrum-runtime.ts';

const CHECK_INTERVAL_MS = 30_000;
const IDLE_POLL_MS = 500;
/** An agent that hangs is restarted nonetheless. */
const END_TURNS_TIMEOUT_MS = 3000;
/** The system's proxy can come and go all the time, such as with a VPN that keeps losing its connection. */
const PROXY_RESTART_INTERVAL_MS = 5 * 60_000;
/** A question isn't held up for longer than this by a new proxy. On slow computers, the agent needs minutes to start. */
const MAX_PROXY_RESTART_MS = 60_000;
/** A proxy script can take minutes. */
const PROXY_LOOKUP_TIMEOUT_MS = 3000;

/** What the agent's processes have to do with its connection and its turns. */
export interface AgentTurnHooks {
  /** Called when the agent is running but not connected, after a restart or a failed connection. */
  onConnectionNeeded(): void;
  /** Called when the agent's server has exited unexpectedly. */
  onAgentExit(): void;
  /** Ends the running turns before a restart for settings that the user has saved. Never rejects. */
  endTurnsForRestart(): Promise<void>;
  /** Whether a turn other than this one is being sent or is running, including a scheduled one. */
  hasOpenTurn(exceptId?: string): boolean;
}

export interface RuntimeServiceDeps extends ProcessRuntimeDeps, AgentTurnHooks {
  /** Creates the user's memory sidecar client. */
  createMemory(user: UserScope): OstrumRuntime;
  onHealthChange(health: RuntimeHealth): void;
}

/** The signed-in user's agent state. */
interface Session {
  user: UserScope;
  processes: DovrinProcessRuntime;
  workspaceDir: string;
  memory: OstrumRuntime;
  /** Aborts on sign-out, after which nothing is started for this user. */
  signal: AbortSignal;
  end(): void;
}

/** Keeps the local agent running while a user is signed in. */
export class RuntimeService implements AgentControl, UserArea {
  readonly #deps: RuntimeServiceDeps;
  readonly #health: HealthRecord;
  readonly #operations = new SerialQueue();
  #session: Session | undefined;
  #isCloudActive = false;
  #nextCheck: NodeJS.Timeout | undefined;
  #lastRestart: Promise<unknown> = Promise.resolve();
  #lastProxyRestart = -Infinity;

  constructor(deps: RuntimeServiceDeps) {
    this.#deps = deps;
    this.#health = new HealthRecord(deps.log, deps.onHealthChange);
  }

  async enter(user: UserScope): Promise<void> {
    const abort = new AbortController();
    const signal = AbortSignal.any([user.signal, abort.signal]);
    const workspaceDir = join(user.root, AGENT_WORKSPACE_DIR);
    const memory = this.#deps.createMemory(user);
    const processes = new DovrinProcessRuntime(this.#deps, {
      userRoot: user.root,
      workspaceDir,
      memory,
      signal,
      onExit: (role) => {
        if (role === 'agent') this.#deps.onAgentExit();
        this.#checkNow();
      },
    });
    this.#session = { user, processes, workspaceDir, memory, signal, end: () => abort.abort() };
  }

  /** Resolves once all agent processes have exited. */
  async leave(options?: StopOptions): Promise<void> {
    const session = this.#session;
    if (!session) return;
    this.#session = undefined;
    this.#isCloudActive = false;
    session.end();
    clearTimeout(this.#nextCheck);
    await session.processes.stop(options);
    // Wait for any start in progress, which may still be writing to the user's folder.
    await this.#operations.run(async () => {});
    this.#health.reset();
  }

  workspaceDir(): string {
    return this.#requireSession().workspaceDir;
  }

  packagedResourcesDir(): string {
    return resolveLaunchForm(this.#deps).packagedResourcesDir;
  }

  getAgentChild(): ChildProcess | undefined {
    return this.#session?.processes.getAgentChild();
  }

  /** Returns undefined once this user has signed out, even if another user's agent is running. */
  getAgentOf(user: UserScope): ChildProcess | undefined {
    return this.#session?.user === user ? this.getAgentChild() : undefined;
  }

  /** The signed-in user's memory sidecar. */
  getMemory(): OstrumRuntime | undefined {
    return this.#session?.memory;
  }

  agentPort(): number | undefined {
    return this.#session?.processes.agentPort;
  }

  gatewayWebPort(): number | undefined {
    return this.#session?.processes.webPort;
  }

  isRunning(): boolean {
    return this.getAgentChild() !== undefined;
  }

  current(): RuntimeHealth {
    return this.#health.current();
  }

  acceptFrameworkHealth(health: FrameworkHealth): void {
    this.#health.acceptFrameworkHealth(health);
  }

  /** While new tasks go to the cloud, the agent server is neither checked nor restarted. */
  setCloudActive(isActive: boolean): void {
    this.#isCloudActive = isActive;
  }

  async probe(): Promise<RuntimeHealth> {
    const session = this.#session;
    const found = await session?.processes.probe();
    return found && session === this.#session ? this.#health.acceptProcessHealth(found) : this.current();
  }

  /** Never rejects: failures are reported in the returned health. */
  ensureRunning(): Promise<RuntimeHealth> {
    return this.#run((session) => this.#start(session));
  }

  /** Resolves once the starts and restarts that were asked for so far have ended. */
  settled(): Promise<void> {
    return this.#operations.run(async () => {});
  }

  restart(): Promise<void> {
    return this.#run(async (session) => {
      if (!session?.processes.getAgentChild()) return;
      const ended = withTimeout(this.#deps.endTurnsForRestart(), END_TURNS_TIMEOUT_MS, () => undefined);
      const restart = ended.then(() => this.#stopAndStart(session));
      this.#lastRestart = restart.catch(() => undefined);
      await restart;
    });
  }

  /** Starts the gateway if the agent is running without it. */
  ensureGateway(): Promise<void> {
    return this.#run(async (session) => session?.processes.ensureGateway());
  }

  /** Asks `isOutdated` once a start in progress is over. Does nothing if the agent is stopped. */
  restartGatewayIf(isOutdated: () => Promise<boolean>): Promise<void> {
    return this.#run(async (session) => {
      if (session?.processes.getAgentChild() && (await isOutdated())) await session.processes.restartGateway();
    });
  }

  /**
   * Restarts the agent that is running now, once no turn is open. An agent that starts later reads the current
   * settings anyway.
   */
  async restartWhenIdle(): Promise<void> {
    const outdated = this.getAgentChild();
    const isOutdated = () => outdated !== undefined && this.getAgentChild() === outdated;
    while (isOutdated()) {
      if (this.#deps.hasOpenTurn()) {
        await delay(IDLE_POLL_MS);
        continue;
      }
      await this.#restartIfIdle(isOutdated);
    }
  }

  /** Whether the agent's processes, which read their proxy when they start, have one that is no longer set. */
  async hasOldProxy(): Promise<boolean> {
    return (await this.#session?.processes.hasOldProxy()) ?? false;
  }

  /**
   * A new turn, which is open already, waits for this, so that it doesn't reach an agent that is being stopped. If no
   * other turn is open, an agent with an old proxy is restarted first. Never rejects: the turn can do without this.
   */
  async readyForTurn(turnId: string): Promise<void> {
    await this.#lastRestart;
    const outdated = this.getAgentChild();
    const isRecent = performance.now() - this.#lastProxyRestart < PROXY_RESTART_INTERVAL_MS;
    if (isRecent || this.#health.startupMs > MAX_PROXY_RESTART_MS) return;
    if (!(await withTimeout(this.hasOldProxy(), PROXY_LOOKUP_TIMEOUT_MS, () => false))) return;
    const restart = this.#restartIfIdle(() => {
      const isOutdated = this.getAgentChild() === outdated;
      if (isOutdated) this.#lastProxyRestart = performance.now();
      return isOutdated;
    }, turnId);
    await restart.catch((error: unknown) => this.#deps.log.warn(`dovrin 重启失败: ${formatError(error)}`));
  }

  /** Rejects with the cause if the agent isn't running afterwards. */
  repair(report: (progress: SetupProgress) => void): Promise<void> {
    return this.#run(async () => {
      const session = this.#requireSession();
      report({ message: '正在停止本地服务', percent: 10 });
      const { phase, error } = await this.#stopAndStart(session, () => {
        this.#health.reset();
        report({ message: '正在重新启动本地服务', percent: 40 });
      });
      const isIncomplete = phase === 'framework-missing' && !this.#deps.sourceRoot;
      if (isIncomplete) throw new Error(`${error}，请重新安装 PelvoDevu`);
      if (phase !== 'connecting') throw new Error(error ?? '本地服务未能启动');
      report({ message: '本地服务已恢复', percent: 100 });
    });
  }

  #restartIfIdle(isOutdated: () => boolean, turnId?: string): Promise<void> {
    return this.#run(async (session) => {
      // Checked only now, because this may have waited for another operation.
      if (session && !this.#deps.hasOpenTurn(turnId) && isOutdated()) await this.#stopAndStart(session);
    });
  }

  /** Runs operations one at a time, each with the session that was active when it was queued. */
  #run<T>(operation: (session: Session | undefined) => Promise<T>): Promise<T> {
    const session = this.#session;
    return this.#operations.run(async () => {
      try {
        return await operation(session);
      } finally {
        this.#scheduleCheck();
      }
    });
  }

  #scheduleCheck(): void {
    clearTimeout(this.#nextCheck);
    if (!this.#session) return;
    const waits = Object.values(this.#session.processes.msUntilStartable()).filter((ms) => ms > 0);
    this.#nextCheck = setTimeout(() => this.#checkNow(), Math.min(CHECK_INTERVAL_MS, ...waits));
  }

  /** Restarts any process that has exited. */
  #checkNow(): void {
    void this.#run(async (session) => {
      if (!session || session.signal.aborted) return;
      if (!this.#isCloudActive) await this.#checkAgent(session);
      // A running agent always needs its gateway, which also serves the phone and the scheduled tasks.
      if (session.processes.msUntilStartable().gateway === 0) await session.processes.ensureGateway();
    });
  }

  async #checkAgent(session: Session): Promise<void> {
    const { phase } = await this.probe();
    const isDown = phase === 'stopped' || phase === 'error';
    if (isDown && session.processes.msUntilStartable().agent === 0) await this.#startAndConnect(session);
    if (phase === 'connecting') this.#deps.onConnectionNeeded();
  }

  #stopAndStart(session: Session, onStopped = () => {}): Promise<RuntimeHealth> {
    const restart = session.processes
      .stop()
      .then(onStopped)
      .then(() => this.#startAndConnect(session));
    this.#lastRestart = restart.catch(() => undefined);
    return restart;
  }

  async #startAndConnect(session: Session): Promise<RuntimeHealth> {
    const health = await this.#start(session);
    if (health.phase === 'connecting') this.#deps.onConnectionNeeded();
    return health;
  }

  async #start(session: Session | undefined): Promise<RuntimeHealth> {
    const { log } = this.#deps;
    if (!session || session.signal.aborted) {
      log.info(
        session ? 'dovrin 拉起已禁止（注销/退出中），跳过启动/自愈' : '未激活用户数据根（未登录），跳过 dovrin 启动',
      );
      return this.current();
    }
    const { processes, signal } = session;
    try {
      if (!processes.getAgentChild()) {
        this.#health.beginStartup();
        await processes.prepare(() => this.#health.set('preparing'));
        if ((await processes.probe()).phase !== 'framework-missing') {
          this.#health.set('starting');
          await processes.ensureRunning();
        }
      }
      await processes.ensureGateway();
      return await this.probe();
    } catch (error) {
      if (signal.aborted) return this.current();
      log.error(`dovrin 拉起失败: ${formatError(error)}`);
      return this.#health.set('error', { framework: 'rezuvevoviz', error: failureText(error) });
    }
  }

  #requireSession(): Session {
    if (!this.#session) throw new Error('请先登录');
    return this.#session;
  }
}
