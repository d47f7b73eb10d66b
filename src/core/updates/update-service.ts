import { mkdir, rm } from 'node:fs/promises';
import type { Agent } from 'node:http';
import { dirname, join } from 'node:path';
import { callWithMarketAuth, type MarketAccount } from '#core/account';
import { applyAccessZoneToUrl, formatError, type Log, type NetworkRoutes, sha256OfFile } from '#core/base';
import type { AccessZone } from '#shared/account/account';
import type { Result } from '#shared/bridge/app';
import type { InstallKind, UpdateState } from '#shared/desktop/updates';
import { singleFlight } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import type { Platform } from '#shell';
import { formatInstallerLaunchError, formatUpdateOperationError } from './failure-texts.ts';
import { isRemoteNewer, parseUpdateFeed, pickUpdateArtifact, type UpdateArtifact, type UpdateFeed } from './feed.ts';
import { type DownloadedInstaller, downloadInstallerFile, removeOldDownloads } from './installer-download.ts';
import { NoUpdateFeedError, queryUpdateFeedLocatorUrl } from './locator.ts';
import { fetchJson, type UpdateRoute } from './requests.ts';
import { findingOf, type State, toUpdateState } from './state.ts';

export interface AppUpdateDeps {
  appVersion: string;
  dataDir: string;
  /** The installation to update. Absent when running from source, where installers are revealed instead of launched. */
  installDir?: string;
  /** Feed URL override from the environment. */
  feedUrl?: string;
  platform: Pick<Platform, 'launchInstaller' | 'isAlive' | 'openPath'>;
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
const INSTALLER_POLL_MS = 1000;

/** A verified installer and the release that it installs. */
type Ready = Pick<Extract<State, { type: 'ready' }>, 'feed' | 'installer'>;

/** Checks for newer releases, downloads their installers and launches them. `State` shows the order of the steps. */
export class AppUpdateService {
  readonly #deps: AppUpdateDeps;
  /** Not in the system's temporary folder, where another user could exchange an installer before it runs. */
  readonly #folder: string;
  #state: State = { type: 'up-to-date', notice: 'none' };

  #firstCheck: NodeJS.Timeout | undefined;
  #laterChecks: NodeJS.Timeout | undefined;
  #installerWatch: NodeJS.Timeout | undefined;

  constructor(deps: AppUpdateDeps) {
    this.#deps = deps;
    this.#folder = join(deps.dataDir, 'updates');
  }

  start(initialDelayMs = UPDATE_CHECK_INITIAL_DELAY_MS, intervalMs = UPDATE_CHECK_INTERVAL_MS): void {
    this.dispose();
    void removeOldDownloads(this.#folder);
    const check = () => {
      this.#firstCheck = undefined;
      void this.#requestCheck({ isFirst: true });
    };
    this.#firstCheck = setTimeout(check, initialDelayMs);
    this.#laterChecks = setInterval(() => void this.check(false), intervalMs);
    const [seconds, hours] = [Math.round(initialDelayMs / 1000), Math.round(intervalMs / 3600_000)];
    this.#deps.log.info(`[update] 已安排检查：${seconds}s 后首次，之后每 ${hours} 小时`);
  }

  dispose(): void {
    clearTimeout(this.#firstCheck);
    clearInterval(this.#laterChecks);
    clearInterval(this.#installerWatch);
  }

  /** Without an account no release can be found, so a check before the sign-in has said nothing. */
  checkOnLogin(): void {
    // Most sign-ins come right after startup, whose own check is still to come.
    if (this.#firstCheck) return;
    this.#deps.log.info('[update] 登录后检查更新');
    void this.#requestCheck({ isFirst: true });
  }

  getState(): UpdateState {
    return structuredClone(toUpdateState(this.#state, this.#deps.appVersion));
  }

  /** Hides the notice but keeps the badge. */
  dismiss(): UpdateState {
    return this.#enter({ ...this.#state, notice: 'none' });
  }

  /**
   * Resolves with the state after the check. Concurrent callers share one check. While an installer is downloaded or
   * runs, it resolves at once with the present state. Never rejects.
   */
  check(isManual: boolean): Promise<UpdateState> {
    return this.#requestCheck({ isManual });
  }

  /** `isFirst` marks the first check since startup or sign-in. */
  #requestCheck({ isManual = false, isFirst = false }): Promise<UpdateState> {
    const state = this.#state;
    const last = findingOf(state);
    if (!last) return Promise.resolve(this.getState());
    const joined = state.type === 'checking' ? state : undefined;
    this.#enter({
      type: 'checking',
      last,
      isManual: isManual || joined?.isManual === true,
      isFirst: isFirst || joined?.isFirst === true,
      notice: isManual ? 'none' : state.notice,
    });
    return this.#runCheck();
  }

  readonly #runCheck = singleFlight(async () => {
    const { log, appVersion } = this.#deps;
    let feed: UpdateFeed | undefined;
    let error: string | undefined;
    try {
      feed = await this.#fetchFeed();
    } catch (failure) {
      const text = describeFailure(failure);
      log.warn(`[update] 检查失败: ${text}`);
      error = formatUpdateOperationError(text, 'check');
    }

    const check = this.#state;
    // The user has started a download meanwhile. It continues with the release that it was started for.
    if (check.type !== 'checking') return this.getState();
    const { last, isManual, isFirst } = check;
    const notice = check.notice === 'available' ? 'available' : 'none';
    if (error) return this.#enter({ type: 'check-failed', last, error, notice });
    if (!feed || !isRemoteNewer(appVersion, feed)) {
      return this.#enter({ type: 'up-to-date', feed, notice: isManual ? 'upToDate' : 'none' });
    }
    const found = { feed, notice: isManual || isFirst ? 'available' : notice } as const;
    // An earlier release's installer would have to be downloaded anew, and then start unasked.
    const isCurrent = last.type === 'ready' && last.installer.sha256 === pickUpdateArtifact(appVersion, feed)?.sha256;
    if (isCurrent) return this.#enter({ type: 'ready', installer: last.installer, ...found });
    return this.#enter({ type: 'available', ...found });
  });

  get #isCheckManual(): boolean {
    return this.#state.type === 'checking' && this.#state.isManual;
  }

  /** Returns undefined if the cloud offers no feed. */
  async #fetchFeed(): Promise<UpdateFeed | undefined> {
    const { log, routes, appVersion } = this.#deps;
    const url = await this.#resolveFeedUrl();
    if (!url) {
      log.info('[update] 云端清单地址不可用，视为已是最新版本');
      return undefined;
    }
    log.info(`[update] 拉取清单${this.#isCheckManual ? '（手动）' : ''} url=${url}`);
    const feed = parseUpdateFeed(await routes.requestUpdateCdn(url, (agent) => fetchJson(url, this.#route(agent))));
    const result = isRemoteNewer(appVersion, feed) ? '有更新' : '已是最新';
    log.info(`[update] 当前=${appVersion} 远端=${feed.version} ${result}`);
    return feed;
  }

  async #resolveFeedUrl(): Promise<string | undefined> {
    const { feedUrl, log, routes, account, appVersion: version, accessZone, updatePages } = this.#deps;
    if (feedUrl) {
      log.info('[update] 使用 ZARN_UPDATE_FEED_URL 覆盖');
      return feedUrl;
    }
    const url = updatePages();
    try {
      const address = await callWithMarketAuth(account, url, (auth) =>
        routes.requestWithProxyFallback(url, (agent) =>
          queryUpdateFeedLocatorUrl({ url, auth, version, agent, log: (line) => log.info(line) }),
        ),
      );
      return applyAccessZoneToUrl(address, accessZone());
    } catch (error) {
      // A manual check must report the failure instead of claiming that the app is up to date.
      if (this.#isCheckManual && !(error instanceof NoUpdateFeedError)) throw error;
      log.warn(`[update] 云端清单地址查询失败（${describeFailure(error)}），视为已是最新版本`);
      return undefined;
    }
  }

  /** Downloads and verifies the installer without launching it. */
  install(): Promise<Result> {
    return this.#withInstaller(async ({ installer }) => {
      if (!this.#deps.installDir) await this.#reveal(installer.path);
      return { ok: true };
    });
  }

  /** Launches the installer. If it had to be downloaded again, it waits for another call: the user has gone on working. */
  apply(): Promise<Result> {
    const { installDir } = this.#deps;
    if (!installDir) return this.install();
    return this.#withInstaller(async (ready, { kind }, isNew) =>
      isNew ? { ok: true } : this.#launch(ready, installDir, kind),
    );
  }

  async #withInstaller(
    proceed: (ready: Ready, artifact: UpdateArtifact, isNew: boolean) => Promise<Result>,
  ): Promise<Result> {
    const { appVersion, log } = this.#deps;
    const found = findingOf(this.#state);
    if (!found) return { ok: false, error: this.#state.type === 'installing' ? '正在安装更新' : '正在下载更新' };
    const { feed } = found;
    if (!feed) return { ok: false, error: '尚未完成更新检查' };
    const artifact = pickUpdateArtifact(appVersion, feed);
    if (!artifact) return { ok: false, error: '清单未提供安装包地址' };

    let known: DownloadedInstaller | undefined;
    let installer: DownloadedInstaller;
    try {
      if (found.type === 'ready') known = await this.#verify(found, artifact);
      installer = known ?? (await this.#download(feed, artifact));
    } catch (failure) {
      const text = describeFailure(failure);
      log.warn(`[update] 下载失败: ${text}`);
      const error = formatUpdateOperationError(text, 'download');
      this.#enter({ type: 'available', notice: 'available', feed, error });
      return { ok: false, error };
    }
    this.#enter({ type: 'ready', notice: 'available', feed, installer });
    return proceed({ feed, installer }, artifact, !known);
  }

  /** Returns the installer if its file still matches the digest. It may have been modified or deleted. */
  async #verify({ feed, installer }: Ready, { sha256 }: UpdateArtifact): Promise<DownloadedInstaller | undefined> {
    this.#enter({ type: 'verifying', notice: this.#state.notice, feed, installer });
    try {
      if ((await sha256OfFile(installer.path)) === sha256) return installer;
      await rm(installer.path, { force: true });
    } catch {
      // An unreadable installer is downloaded again.
    }
    return undefined;
  }

  async #download(feed: UpdateFeed, { kind, url, sha256, size }: UpdateArtifact): Promise<DownloadedInstaller> {
    const { accessZone, log, routes } = this.#deps;
    const showProgress = (received: number, total = size) =>
      void this.#enter({ type: 'downloading', notice: 'available', feed, received, total });
    showProgress(0);
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const address = applyAccessZoneToUrl(url, accessZone());
    log.info(`[update] 下载${kind === 'delta' ? '增量' : '全量'}包 ${address}`);
    const file = await routes.requestUpdateCdn(address, (agent) =>
      downloadInstallerFile({
        url: address,
        folder: this.#folder,
        expectedSha256: sha256,
        route: this.#route(agent),
        onProgress: showProgress,
      }),
    );
    log.info(`[update] 已下载 ${file.path} sha256=${file.sha256} ${file.size} bytes`);
    return file;
  }

  async #launch(ready: Ready, installDir: string, kind: InstallKind): Promise<Result> {
    const { platform, log, appVersion } = this.#deps;
    const { path } = ready.installer;
    this.#enter({ type: 'installing', notice: 'available', ...ready });
    try {
      const pid = await platform.launchInstaller({ path, installDir, kind });
      log.info(`[update] 已拉起安装器 ${path} kind=${kind} INSTDIR=${installDir}`);
      if (pid) this.#watchInstaller(pid, ready);
      return { ok: true };
    } catch (failure) {
      const text = describeFailure(failure);
      log.warn(`[update] 安装失败: ${text} kind=${kind} from=${appVersion} to=${ready.feed.version} installer=${path}`);
      const error = formatInstallerLaunchError(text);
      this.#enter({ type: 'ready', notice: 'available', ...ready, error });
      return { ok: false, error };
    }
  }

  /** An installer that succeeds ends this application. If it exits first, the user has cancelled it or it has failed. */
  #watchInstaller(pid: number, ready: Ready): void {
    this.#installerWatch = setInterval(() => {
      if (this.#deps.platform.isAlive(pid)) return;
      clearInterval(this.#installerWatch);
      this.#deps.log.warn('[update] 安装器已退出，应用仍在运行');
      this.#enter({ type: 'ready', notice: 'available', ...ready });
    }, INSTALLER_POLL_MS);
  }

  /** Opens the installer's folder. */
  async #reveal(path: string): Promise<void> {
    await this.#deps.platform.openPath(dirname(path)).catch((error: unknown) => {
      this.#deps.log.warn(`[update] 无法打开安装包所在文件夹: ${formatError(error)}`);
    });
  }

  #route(agent: Agent | undefined): UpdateRoute {
    return { agent, allowsHttp: Boolean(this.#deps.feedUrl) || this.#deps.accessZone() !== 'prod' };
  }

  #enter(state: State): UpdateState {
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
