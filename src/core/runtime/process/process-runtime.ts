import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { mkdir } from 'node:fs/promises';
import { type BuildFlavor, type Log, formatError, getDeviceInfo } from '#core/base';
import { EXPERT_REPO_PIPE_BASE } from '#shared/agent/protocol';
import { failureText } from '#shared/lib/errors';
import type { Platform } from '#shell';
import type { AgentFiles } from '../contract.ts';
import type { ProvidedRuntimes, SkillPython } from '../provided/provided-runtimes.ts';
import type { OstrumRuntime } from '../sidecar/ostrum-runtime.ts';
import { e2aTransportMode } from './e2a-transport.ts';
import { type EnvironmentSource, type RuntimePorts, buildAgentEnv, buildGatewayEnv } from './environment.ts';
import { findFreePorts } from './free-ports.ts';
import { verifyExeIntegrity } from './integrity.ts';
import {
  type LaunchForm,
  type LaunchOptions,
  describeLaunchForms,
  findMissingRuntime,
  resolveLaunchForm,
} from './launch-form.ts';
import { sweepLeftovers } from './leftovers.ts';
import { isUp, waitForUp } from './liveness.ts';
import { type ChildLaunch, type ChildRole, SupervisedChild } from './supervised-child.ts';

export interface ProcessRuntimeDeps extends LaunchOptions {
  logDir: string;
  flavor: BuildFlavor;
  platform: Platform;
  log: Log;
  files: AgentFiles;
  runtimes: Pick<ProvidedRuntimes, 'prepare' | 'missing' | 'environment'>;
  /** Builds the first frame written to a child's stdin. */
  buildSecretsFrame(role: ChildRole, deviceId: string): object;
  proxyEnvironment(): Promise<Record<string, string>>;
  /** Whether a process that starts now would get these variables, too. */
  isCurrentProxy(environment: Record<string, string>): Promise<boolean>;
  agentEnvironment(): Record<string, string>;
  /** Readies the user's skills before each start of the agent. */
  prepareSkills?(userRoot: string): Promise<SkillPython>;
  /** Returns the address of an external expert repository, or an empty string. */
  expertRepoUrl?(): Promise<string>;
}

export interface ProcessRuntimeSession {
  userRoot: string;
  workspaceDir: string;
  memory: OstrumRuntime;
  /** No process is started after this aborts. */
  signal: AbortSignal;
  /** Called when the agent server or gateway exits unexpectedly. */
  onExit(role: ChildRole): void;
}

export interface DovrinProcessHealth {
  /** "error" means stopped for a reason that should be shown to the user. */
  phase: 'framework-missing' | 'stopped' | 'starting' | 'running' | 'error';
  endpoint?: string;
  error?: string;
}

export interface StopOptions {
  /** How long to wait for the memory sidecar to exit gracefully. */
  sidecarTimeoutMs?: number;
}

type DescribeLaunch = (source: EnvironmentSource) => Pick<ChildLaunch, 'args' | 'env' | 'stdoutMode'>;

/** Manages one user's agent server and gateway processes. */
export class DovrinProcessRuntime {
  readonly #deps: ProcessRuntimeDeps;
  readonly #session: ProcessRuntimeSession;
  readonly #agent: SupervisedChild;
  readonly #gateway: SupervisedChild;
  #ports: RuntimePorts | undefined;
  #skillPython: SkillPython | undefined;
  /** The proxy variables that the agent server was started with. */
  #proxy: Record<string, string> | undefined;
  #isSwept = false;
  #isFormLogged = false;
  #isStarting = false;
  #startError: string | undefined;

  constructor(deps: ProcessRuntimeDeps, session: ProcessRuntimeSession) {
    this.#deps = deps;
    this.#session = session;
    this.#agent = this.#supervise('agent', (source) => ({
      args: ['--desktop-run-agent', '--port', String(source.ports.agent), '--desktop-secrets-stdin'],
      env: buildAgentEnv(source),
      ...(e2aTransportMode() === 'stdio' && { stdoutMode: 'frames' }),
    }));
    this.#gateway = this.#supervise('gateway', (source) => ({
      args: ['--desktop-run-gateway', '--desktop-secrets-stdin'],
      env: buildGatewayEnv(source),
    }));
  }

  getAgentChild(): ChildProcessWithoutNullStreams | undefined {
    return this.#agent.child;
  }

  /** The port that the agent server listens on. Undefined when the link uses its standard streams. */
  get agentPort(): number | undefined {
    return e2aTransportMode() === 'ws' ? this.#ports?.agent : undefined;
  }

  /** The port of the gateway's web channel, an alternative to its pipe. */
  get webPort(): number | undefined {
    return this.#ports?.web;
  }

  /** Whether the running agent has a proxy that is no longer set. */
  async hasOldProxy(): Promise<boolean> {
    return !!this.#agent.child && !!this.#proxy && !(await this.#deps.isCurrentProxy(this.#proxy));
  }

  async probe(): Promise<DovrinProcessHealth> {
    const child = this.#agent.child;
    const port = this.agentPort;
    if (child && port !== undefined) {
      const waiting = this.#isStarting ? 'starting' : 'stopped';
      return { phase: (await isUp(port)) ? 'running' : waiting, endpoint: `ws://127.0.0.1:${port}` };
    }
    if (child) return { phase: 'running', endpoint: `stdio:pid=${child.pid}` };
    if (this.#isStarting) return { phase: 'starting' };
    const absence = findMissingRuntime(this.#deps);
    if (absence) return { phase: 'framework-missing', error: absence };
    const { missing } = this.#deps.runtimes;
    if (missing.length > 0 && !this.#deps.sourceRoot) {
      return { phase: 'framework-missing', error: `内置运行时不可用：${missing.join('、')}，不会回退到本机 PATH` };
    }
    const error = this.#startError ?? (this.#agent.isCrashLooping ? '本地服务启动后一再退出' : undefined);
    return error ? { phase: 'error', error } : { phase: 'stopped' };
  }

  /** Call before starting. `onUnpack` signals a slow start. Throws only if the workspace can't be created. */
  async prepare(onUnpack: () => void): Promise<void> {
    const { platform, log, runtimes } = this.#deps;
    const { signal, workspaceDir, memory } = this.#session;
    const absence = findMissingRuntime(this.#deps);
    if (absence) log.error(`${absence}: ${resolveLaunchForm(this.#deps).command}`);
    await mkdir(workspaceDir, { recursive: true });
    if (!this.#isSwept) {
      this.#isSwept = true;
      // Leftover processes may lock the files that are about to be replaced.
      await sweepLeftovers(this.#deps, platform, log);
    }
    await runtimes.prepare(signal, onUnpack);
    await memory
      .ensureConfig()
      .catch((error: unknown) => log.warn(`[dovrin] Ostrum 配置生成失败: ${formatError(error)}`));
  }

  /** Resolves once the agent server is running with its settings applied, or has already exited. */
  async ensureRunning(): Promise<void> {
    const { files } = this.#deps;
    const { signal } = this.#session;
    this.#isStarting = true;
    this.#startError = undefined;
    try {
      [, this.#skillPython] = await Promise.all([files.prepare(), this.#deps.prepareSkills?.(this.#session.userRoot)]);
      await this.#agent.start(signal);
      await this.#applyPatches();
      const { ended } = this.#agent;
      if (ended && this.agentPort !== undefined) await waitForUp(this.agentPort, AbortSignal.any([signal, ended]));
    } catch (error) {
      this.#startError = failureText(error);
      // Don't leave the agent running with the wrong settings or with credentials in its config file.
      if (this.#agent.child) await this.#agent.stop();
      throw error;
    } finally {
      this.#isStarting = false;
    }
  }

  /** Starts the gateway if the agent server is running. Never rejects. */
  async ensureGateway(): Promise<void> {
    if (!this.#agent.ended || this.#gateway.child) return;
    try {
      await this.#gateway.start(AbortSignal.any([this.#session.signal, this.#agent.ended]));
    } catch (error) {
      this.#deps.log.warn(`[dovrin] gateway 拉起失败: ${formatError(error)}`);
    }
  }

  /** The gateway reads its configuration only when it starts. */
  async restartGateway(): Promise<void> {
    await this.#gateway.stop();
    await this.ensureGateway();
  }

  /** The remaining restart backoff of each child. */
  msUntilStartable(): { agent: number; gateway: number } {
    return { agent: this.#agent.msUntilStartable(), gateway: this.#gateway.msUntilStartable() };
  }

  async stop({ sidecarTimeoutMs }: StopOptions = {}): Promise<void> {
    // Stop the sidecar first so that it can finish writing; killing the agent's process tree would interrupt it.
    if (!(await this.#session.memory.shutdown(sidecarTimeoutMs))) {
      this.#deps.log.warn('[dovrin] Ostrum Sidecar 未确认正常退出，将由进程树终止兜底');
    }
    await Promise.all([this.#agent.stop(), this.#gateway.stop()]);
    // Another program may have taken a port, which would keep the next start from working.
    this.#ports = undefined;
  }

  async #applyPatches(): Promise<void> {
    const { ended } = this.#agent;
    if (ended) await this.#deps.files.applyPostSyncRuntimePatches(AbortSignal.any([this.#session.signal, ended]));
  }

  async #verify({ kind, command, entryScript }: LaunchForm): Promise<void> {
    if (kind === 'source') return;
    const { log } = this.#deps;
    try {
      await verifyExeIntegrity(command, log);
      if (entryScript) await verifyExeIntegrity(entryScript, log);
    } catch (error) {
      log.error(`[dovrin] ${formatError(error)}`);
      throw new Error('程序文件已损坏或被改动，请重新安装 PelvoDevu', { cause: error });
    }
  }

  #supervise(role: ChildRole, describe: DescribeLaunch): SupervisedChild {
    const { log, platform } = this.#deps;
    const onExit = () => this.#session.onExit(role);
    return new SupervisedChild({ role, log, platform, onExit, launch: () => this.#launch(role, describe) });
  }

  async #launch(role: ChildRole, describe: DescribeLaunch): Promise<ChildLaunch> {
    const { resourcesDir, logDir, flavor, platform, log } = this.#deps;
    const { workspaceDir, memory } = this.#session;
    // The agent may have rewritten its configuration since it started, and the gateway reads it only now.
    if (role === 'gateway') await this.#applyPatches();
    if (!this.#isFormLogged) log.info(describeLaunchForms(this.#deps));
    this.#isFormLogged = true;
    const form = resolveLaunchForm(this.#deps);
    await this.#verify(form);
    const device = await getDeviceInfo(() => platform.machineId());
    const proxy = await this.#deps.proxyEnvironment();
    if (role === 'agent') this.#proxy = proxy;
    const expertRepoUrl = (await this.#deps.expertRepoUrl?.()) || EXPERT_REPO_PIPE_BASE;
    const sourcePython = form.kind === 'source' ? form.command : undefined;
    const runtimes = this.#deps.runtimes.environment(this.#skillPython, this.#session.userRoot, sourcePython);
    const memoryEnvironment = await memory.environment();
    this.#ports ??= await choosePorts();
    const { args, ...launch } = describe({
      workspaceDir,
      resourcesDir,
      logDir,
      form,
      flavor,
      ports: this.#ports,
      device,
      proxy,
      runtimes,
      memory: memoryEnvironment,
      expertRepoUrl,
      services: this.#deps.agentEnvironment(),
    });
    return {
      ...launch,
      command: form.command,
      args: form.entryScript ? [form.entryScript, ...args] : args,
      cwd: workspaceDir,
      secrets: this.#deps.buildSecretsFrame(role, device.deviceId),
    };
  }
}

async function choosePorts(): Promise<RuntimePorts> {
  const [agent, gateway, web] = (await findFreePorts(3)) as [number, number, number];
  return { agent, gateway, web };
}
