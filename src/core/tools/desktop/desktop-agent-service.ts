import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Log } from '#core/base';
import { CONTROL_HOST_FILE, pipeBaseName } from '#shared/desktop/control-host';
import { errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import type { Bounds, Platform } from '#shell';
import { requestHost, sendSessionStop } from './host-pipe.ts';
import { type HostProbeReport, probeHost, spawnHost } from './host-program.ts';
import { cleanupLegacyArtifacts, sweepStaleHosts } from './leftovers.ts';

const CLIENT_TOKEN_TTL_MS = 30 * 60_000;
const CLIENT_TOKEN_MIN_TTL_MS = 2 * 60_000;
const TOKEN_REUSE_MARGIN_MS = 60_000;
const HOST_REQUEST_TIMEOUT_MS = 5000;
const KEEP_ALIVE_MS = 5000;
const SWEEP_INTERVAL_MS = 30_000;
const EXIT_LOCK_HELD = 3;
const HOST_NOT_FOUND_MESSAGE = '找不到桌面控制宿主程序，请重新安装 PelvoDevu 或电脑操作技能';

export interface DesktopClientToken {
  token: string;
  expiresAt: number;
  hostPid: number;
  protocol?: number;
}

export interface DesktopAgentOptions {
  skillInstalled(): boolean;
  /** A host that the installed skill brings along. */
  skillHostExe(): string | undefined;
  /** The folders that may contain the host, in order of preference. The last is the installation's resources. */
  resourceDirs: string[];
  pipePath: string;
  tempDir: string;
  platform: Pick<Platform, 'appDataDir' | 'listProcesses' | 'isAlive' | 'runElevated'>;
  /** Never rejects. */
  mainWindow(): Promise<{ handle?: string; bounds?: Bounds }>;
  keepAliveMs?: number;
  requestTimeoutMs?: number;
}

/** What belongs to one run of the host, and is forgotten with it. */
interface Host {
  child: ChildProcess;
  token: string;
  minted?: DesktopClientToken;
  minting?: Promise<DesktopClientToken | null>;
}

/** Keeps the desktop-control host running while its skill is installed and enabled, and is its only client. */
export class DesktopAgentService {
  readonly #log: Pick<Log, 'info' | 'warn'>;
  readonly #options: DesktopAgentOptions;
  #host: Host | undefined;
  #keepAlive: NodeJS.Timeout | undefined;
  #error: string | undefined;
  #isStarting = false;
  #isSkillEnabled = true;
  #lastSweepAt = 0;
  #stopping: Promise<void> | undefined;

  constructor(log: Pick<Log, 'info' | 'warn'>, options: DesktopAgentOptions) {
    this.#log = log;
    this.#options = options;
    void cleanupLegacyArtifacts(options.tempDir, options.platform.appDataDir);
  }

  /** Starts the host in the background, or resolves once it is shut down. */
  async refresh(): Promise<void> {
    if (!this.#isActive()) return this.shutdownHost();
    const tick = () => void this.#ensureSpawned().catch(() => undefined);
    this.#keepAlive ??= setInterval(tick, this.#options.keepAliveMs ?? KEEP_ALIVE_MS);
    tick();
  }

  setSkillEnabled(enabled: boolean): Promise<void> {
    this.#isSkillEnabled = enabled;
    return this.refresh();
  }

  getState(): { state: 'idle' | 'error'; errorMessage?: string } {
    return this.#error ? { state: 'error', errorMessage: this.#error } : { state: 'idle' };
  }

  isHostReady(): boolean {
    return this.#host !== undefined;
  }

  probe(): Promise<HostProbeReport> {
    return probeHost(this.#resolveHostExe());
  }

  async enableChildSessions(): Promise<{ ok: true; already?: true } | { ok: false; error: string }> {
    const exe = this.#resolveHostExe();
    if (!existsSync(exe)) return { ok: false, error: HOST_NOT_FOUND_MESSAGE };
    if ((await this.probe().catch(() => undefined))?.childSessionsEnabled) return { ok: true, already: true };
    try {
      const isEnabled = await this.#options.platform.runElevated?.(exe, '--enable-child-sessions');
      return isEnabled ? { ok: true } : { ok: false, error: '用户取消授权或启用失败（需要管理员权限）' };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  }

  /** Never rejects. */
  async mintClientToken(ttlMs = CLIENT_TOKEN_TTL_MS): Promise<DesktopClientToken | null> {
    const host = this.#host;
    if (!host) return null;
    if (host.minted && host.minted.expiresAt > Date.now() + TOKEN_REUSE_MARGIN_MS) return host.minted;
    const ttl = Math.min(Math.max(ttlMs, CLIENT_TOKEN_MIN_TTL_MS), CLIENT_TOKEN_TTL_MS);
    return (host.minting ??= this.#mint(host, ttl).finally(() => (host.minting = undefined)));
  }

  /** Resolves to whether the host was reached. */
  async stopSession(): Promise<boolean> {
    if (!this.#host) return false;
    this.#host.minted = undefined;
    return sendSessionStop(this.#options.pipePath, this.#host.token);
  }

  /** Gives the host a moment to stop its control session before ending it. */
  async shutdownHost(): Promise<void> {
    const host = this.#host;
    clearInterval(this.#keepAlive);
    this.#keepAlive = undefined;
    this.#host = undefined;
    this.#error = undefined;
    if (host) this.#stopping = sendSessionStop(this.#options.pipePath, host.token).then(() => void host.child.kill());
    await this.#stopping;
  }

  #isActive(): boolean {
    return this.#options.skillInstalled() && this.#isSkillEnabled;
  }

  #resolveHostExe(): string {
    const shipped = this.#options.resourceDirs.map((dir) => join(dir, CONTROL_HOST_FILE));
    return [...shipped, this.#options.skillHostExe()].find((path) => path && existsSync(path)) ?? shipped.at(-1)!;
  }

  async #ensureSpawned(): Promise<void> {
    if (!this.#isActive() || this.#host || this.#isStarting) return;
    const exe = this.#resolveHostExe();
    this.#error = existsSync(exe) ? undefined : HOST_NOT_FOUND_MESSAGE;
    if (this.#error) return this.#log.warn(`[desktop-agent] error: ${this.#error}`);
    this.#isStarting = true;
    try {
      const [{ handle = '', bounds }] = await Promise.all([this.#options.mainWindow(), this.#stopping]);
      // It may have been shut down meanwhile.
      if (!this.#keepAlive) return;
      const token = randomBytes(24).toString('hex');
      const args = ['--host', '--pipe', pipeBaseName(this.#options.pipePath), '--owner-pid', String(process.pid)];
      const child = spawnHost(exe, args, {
        ZARN_DA_TOKEN: token,
        ZARN_HOST_HWND: handle,
        ZARN_HOST_BOUNDS: bounds ? JSON.stringify(bounds) : '',
      });
      this.#host = { child, token };
      this.#watch(child);
    } finally {
      this.#isStarting = false;
    }
  }

  #watch(child: ChildProcess): void {
    const log = this.#log;
    // Covers an exit of the core that skips the shutdown, or doesn't wait for it.
    const endHost = () => void child.kill();
    const forget = () => {
      process.off('exit', endHost);
      if (this.#host?.child === child) this.#host = undefined;
    };
    process.once('exit', endHost);
    child.on('error', (error) => {
      log.warn(`[ruzuza-zeri] ${error.message}`);
      if (child.pid === undefined) forget();
    });
    child.stdout?.setEncoding('utf8').on('data', (text: string) => log.info(`[ruzuza-zeri] ${text.trim()}`));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => log.warn(`[ruzuza-zeri] ${text.trim()}`));
    child.once('exit', (code) => {
      log.warn(`[ruzuza-zeri] exited code=${code}`);
      forget();
      if (code !== EXIT_LOCK_HELD) return;
      log.warn('[desktop-agent] 宿主单实例互斥体被占用：清理 owner 已退出的遗留宿主后重试');
      if (Date.now() - this.#lastSweepAt < SWEEP_INTERVAL_MS) return;
      this.#lastSweepAt = Date.now();
      void sweepStaleHosts(this.#options.platform, log);
    });
  }

  async #mint(host: Host, ttlMs: number): Promise<DesktopClientToken | null> {
    const { pipePath, requestTimeoutMs = HOST_REQUEST_TIMEOUT_MS } = this.#options;
    const result = await requestHost(pipePath, host.token, { type: 'mint-client-token', ttlMs }, requestTimeoutMs);
    // A host that was started meanwhile doesn't know the token.
    if (result?.ok !== true || host !== this.#host) return null;
    const { expiresAt, hostPid, protocol } = result;
    const token = textOf(result.token);
    if (!token || typeof expiresAt !== 'number' || expiresAt <= Date.now()) return null;
    host.minted = {
      token,
      expiresAt,
      hostPid: typeof hostPid === 'number' ? hostPid : 0,
      ...(typeof protocol === 'number' && { protocol }),
    };
    return host.minted;
  }
}
