import { mkdir, rm } from 'node:fs/promises';
import type { Agent } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { callWithMarketAuth, type MarketAccount } from '#core/account';
import { applyAccessZoneToUrl, formatError, type Log, type NetworkRoutes } from '#core/base';
import type { AccessZone } from '#shared/account/account';
import type { Result } from '#shared/bridge/app';
import type { UpdateState } from '#shared/desktop/updates';
import { errorCode } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { formatInstallerLaunchError, formatUpdateOperationError } from './failure-texts.ts';
import {
  isRemoteNewer,
  isUpdateForced,
  parseUpdateFeed,
  pickUpdateArtifact,
  type UpdateArtifact,
  type UpdateFeed,
} from './feed.ts';
import { downloadInstallerFile, hashInstallerFile } from './installer-download.ts';
import { NoUpdateFeedError, queryUpdateFeedLocatorUrl } from './locator.ts';
import { fetchJson, type UpdateRoute } from './requests.ts';

export interface AppUpdateDeps {
  appVersion: string;
  /** The installation to update. Absent when running from source, where installers are revealed instead of launched. */
  installDir?: string;
  /** Feed URL override from the environment. */
  feedUrl?: string;
  platform: Pick<Platform, 'launchInstaller' | 'openPath'>;
  log: Log;
  routes: NetworkRoutes;
  account: MarketAccount;
  accessZone(): AccessZone;
  /** URL of the market's page query. */
  updatePages(): string;
  onChanged(state: UpdateState): void;
}

const UPDATE_CHECK_INITIAL_DELAY_MS = 30_000;
const UPDATE_CHECK_INTERVAL_MS = 6 * 3600_000;

/** Checks for newer releases, downloads their installers and launches them. */
export class AppUpdateService {
  readonly #deps: AppUpdateDeps;
  #state: UpdateState;
  #feed: UpdateFeed | undefined;
  #artifact: UpdateArtifact | undefined;
  /** Path of the downloaded and verified installer. */
  #installer: string | undefined;

  #check: Promise<UpdateState> | undefined;
  /** Whether the user requested the running check. */
  #isManual = false;
  /** Whether the running check is the first since startup or sign-in. */
  #isFirst = false;
  #isDownloading = false;
  /** Stays set after a successful launch, because the installer quits this application. */
  #isLaunching = false;

  #firstCheck: NodeJS.Timeout | undefined;
  #laterChecks: NodeJS.Timeout | undefined;

  constructor(deps: AppUpdateDeps) {
    this.#deps = deps;
    this.#state = { status: 'up-to-date', notice: 'none', badge: false, ...this.#versions(), changelog: [] };
  }

  start(initialDelayMs = UPDATE_CHECK_INITIAL_DELAY_MS, intervalMs = UPDATE_CHECK_INTERVAL_MS): void {
    this.dispose();
    this.#firstCheck = setTimeout(() => this.#checkFirst(), initialDelayMs);
    this.#laterChecks = setInterval(() => void this.check(false), intervalMs);
    const [seconds, hours] = [Math.round(initialDelayMs / 1000), Math.round(intervalMs / 3600_000)];
    this.#deps.log.info(`[update] 已安排检查：${seconds}s 后首次，之后每 ${hours} 小时`);
  }

  dispose(): void {
    clearTimeout(this.#firstCheck);
    clearInterval(this.#laterChecks);
  }

  checkOnLogin(): void {
    clearTimeout(this.#firstCheck);
    this.#deps.log.info('[update] 登录后检查更新');
    this.#checkFirst();
  }

  #checkFirst(): void {
    this.#isFirst = true;
    void this.check(false);
  }

  getState(): UpdateState {
    return structuredClone(this.#state);
  }

  /** Hides the notice but keeps the badge. */
  dismiss(): UpdateState {
    return this.#change({ notice: 'none' });
  }

  /** Resolves with the state after the check. Concurrent callers share one check. Never rejects. */
  check(isManual: boolean): Promise<UpdateState> {
    if (this.#isLaunching) return Promise.resolve(this.getState());
    if (isManual) {
      this.#isManual = true;
      this.#change({ status: 'checking', notice: 'none', error: undefined });
    }
    this.#check ??= this.#runCheck().finally(() => {
      this.#check = undefined;
    });
    return this.#check;
  }

  async #runCheck(): Promise<UpdateState> {
    const { log, routes, appVersion: version } = this.#deps;
    this.#change({ status: 'checking', error: undefined });
    try {
      const url = await this.#resolveFeedUrl();
      if (!url) {
        log.info('[update] 云端清单地址不可用，视为已是最新版本');
        this.#feed = undefined;
        return this.#setUpToDate(this.#takeTriggers().isManual, { ...this.#versions(), changelog: [] });
      }
      log.info(`[update] 拉取清单${this.#isManual ? '（手动）' : ''} url=${url}`);
      const feed = parseUpdateFeed(await routes.requestUpdateCdn(url, (agent) => fetchJson(url, this.#route(agent))));
      this.#feed = feed;
      const { isManual, isFirst } = this.#takeTriggers();
      const isNewer = isRemoteNewer(version, feed);
      log.info(`[update] 当前=${version} 远端=${feed.version} ${isNewer ? '有更新' : '已是最新'}`);

      const { notes, changelog } = feed;
      const found = { ...this.#versions(feed.version), notes, changelog };
      if (!isNewer) return this.#setUpToDate(isManual, found);
      this.#artifact = pickUpdateArtifact(version, feed);
      return this.#replace({
        status: 'available',
        notice: isManual || isFirst || this.#state.notice === 'available' ? 'available' : 'none',
        badge: true,
        ...found,
        installReady: this.#installer !== undefined,
        ...(isUpdateForced(version, feed) && { forced: true }),
        ...(this.#artifact && { installKind: this.#artifact.kind }),
      });
    } catch (error) {
      const { isManual } = this.#takeTriggers();
      log.warn(`[update] 检查失败: ${describeFailure(error)}`);
      return this.#change({
        status: 'error',
        notice: !isManual && this.#state.notice === 'available' ? 'available' : 'none',
        error: formatUpdateOperationError(describeFailure(error), 'check'),
      });
    }
  }

  async #resolveFeedUrl(): Promise<string | undefined> {
    const { feedUrl, log, routes, account, appVersion: version, accessZone, updatePages } = this.#deps;
    if (feedUrl) {
      log.info('[update] 使用 ZARN_UPDATE_FEED_URL 覆盖');
      return feedUrl;
    }
    const url = updatePages();
    try {
      const address = await callWithMarketAuth(account, (auth) =>
        routes.requestWithProxyFallback(url, (agent) =>
          queryUpdateFeedLocatorUrl({ url, auth, version, agent, log: (line) => log.info(line) }),
        ),
      );
      return applyAccessZoneToUrl(address, accessZone());
    } catch (error) {
      // A manual check must report the failure instead of claiming that the app is up to date.
      if (this.#isManual && !(error instanceof NoUpdateFeedError)) throw error;
      log.warn(`[update] 云端清单地址查询失败（${describeFailure(error)}），视为已是最新版本`);
      return undefined;
    }
  }

  #setUpToDate(
    isManual: boolean,
    found: Pick<UpdateState, 'currentVersion' | 'availableVersion' | 'notes' | 'changelog'>,
  ): UpdateState {
    this.#artifact = undefined;
    this.#installer = undefined;
    return this.#replace({ status: 'up-to-date', notice: isManual ? 'upToDate' : 'none', badge: false, ...found });
  }

  /** Returns what triggered the current check, and resets the flags for the next one. */
  #takeTriggers() {
    const triggers = { isManual: this.#isManual, isFirst: this.#isFirst };
    this.#isManual = false;
    this.#isFirst = false;
    return triggers;
  }

  /** Downloads and verifies the installer without launching it. */
  install(): Promise<Result> {
    return this.#withInstaller(async (path) => {
      this.#setInstallReady();
      if (!this.#deps.installDir) await this.#reveal(path);
    });
  }

  /** Launches the installer, downloading it first if needed. */
  apply(): Promise<Result> {
    const { installDir, platform, log } = this.#deps;
    return this.#withInstaller(async (path, { kind }) => {
      if (!installDir) {
        this.#setInstallReady();
        return this.#reveal(path);
      }
      this.#isLaunching = true;
      this.#change({
        status: 'installing',
        notice: 'available',
        installKind: kind,
        installReady: true,
        error: undefined,
      });
      await platform.launchInstaller({ path, installDir, kind });
      log.info(`[update] 已拉起安装器 ${path} kind=${kind} INSTDIR=${installDir}`);
    });
  }

  async #withInstaller(proceed: (path: string, artifact: UpdateArtifact) => Promise<void>): Promise<Result> {
    const { appVersion: version, log } = this.#deps;
    const feed = this.#feed;
    if (this.#isDownloading) return { ok: false, error: '正在下载更新' };
    if (this.#isLaunching) return { ok: false, error: '正在安装更新' };
    if (!feed) return { ok: false, error: '尚未完成更新检查' };
    const artifact = this.#artifact ?? pickUpdateArtifact(version, feed);
    if (!artifact) return { ok: false, error: '清单未提供安装包地址' };

    const { kind } = artifact;
    try {
      this.#isDownloading = true;
      const path = await this.#ensureInstallerFile(artifact).finally(() => {
        this.#isDownloading = false;
      });
      await proceed(path, artifact);
      return { ok: true };
    } catch (failure) {
      const text = describeFailure(failure);
      const error = this.#isLaunching ? formatInstallerLaunchError(text) : formatUpdateOperationError(text, 'download');
      if (this.#isLaunching) {
        log.warn(
          `[update] 安装失败: ${text} kind=${kind} from=${version} to=${feed.version} installer=${this.#installer}`,
        );
      } else {
        log.warn(`[update] 下载失败: ${text}`);
      }
      this.#isLaunching = false;
      const installReady = this.#installer !== undefined;
      this.#change({ status: 'available', notice: 'available', badge: true, installKind: kind, installReady, error });
      return { ok: false, error };
    }
  }

  #setInstallReady(): void {
    this.#change({ status: 'available', notice: 'available', badge: true, installReady: true, error: undefined });
  }

  /** Opens the installer's folder. */
  async #reveal(path: string): Promise<void> {
    await this.#deps.platform.openPath(dirname(path)).catch((error: unknown) => {
      this.#deps.log.warn(`[update] 无法打开安装包所在文件夹: ${formatError(error)}`);
    });
  }

  async #ensureInstallerFile({ kind, url, sha256, size }: UpdateArtifact): Promise<string> {
    const { accessZone, log, routes } = this.#deps;
    const cached = await this.#verifyCachedInstaller(sha256);
    if (cached) return cached;

    const progress = { status: 'downloading', notice: 'available', installKind: kind, installReady: false } as const;
    this.#change({ ...progress, badge: true, downloadBytes: 0, downloadTotal: size, error: undefined });
    const folder = join(tmpdir(), 'pelvodevu-update');
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const address = applyAccessZoneToUrl(url, accessZone());
    log.info(`[update] 下载${kind === 'delta' ? '增量' : '全量'}包 ${address}`);
    const file = await routes.requestUpdateCdn(address, (agent) =>
      downloadInstallerFile({
        url: address,
        folder,
        expectedSha256: sha256,
        route: this.#route(agent),
        onProgress: (downloadBytes, total = this.#state.downloadTotal) =>
          this.#change({ ...progress, downloadBytes, downloadTotal: total }),
      }),
    );
    log.info(`[update] 已下载 ${file.path} sha256=${file.sha256} ${file.size} bytes`);
    this.#installer = file.path;
    return file.path;
  }

  /** Returns the cached installer if it still matches the digest. It may have been modified or deleted. */
  async #verifyCachedInstaller(sha256: string): Promise<string | undefined> {
    const path = this.#installer;
    this.#installer = undefined;
    if (!path) return undefined;
    try {
      if ((await hashInstallerFile(path)) === sha256) this.#installer = path;
      else await rm(path, { force: true });
    } catch {
      // An unreadable installer is downloaded again.
    }
    return this.#installer;
  }

  #route(agent: Agent | undefined): UpdateRoute {
    return { agent, allowsHttp: Boolean(this.#deps.feedUrl) || this.#deps.accessZone() !== 'prod' };
  }

  #versions(availableVersion = this.#deps.appVersion) {
    return { currentVersion: this.#deps.appVersion, availableVersion };
  }

  #change(changes: Partial<UpdateState>): UpdateState {
    return this.#replace({ ...this.#state, ...changes });
  }

  #replace(state: UpdateState): UpdateState {
    this.#state = state;
    this.#deps.onChanged(this.getState());
    return this.getState();
  }
}

/** Some connection errors give their cause only in the error code. */
function describeFailure(error: unknown): string {
  const text = formatError(error);
  const code = errorCode(error) ?? '';
  return text.includes(code) ? text : `${text} ${code}`;
}
