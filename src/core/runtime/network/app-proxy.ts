/*
 * Decides for each outgoing request whether it goes direct or through a proxy, and hands out
 * matching agents, environment variables and browser settings. A route starts in resolveProxyUrl,
 * which picks by mode between no proxy, the manual one and the system's, and passes the address
 * through ProxyLogins before an agent is made from it. The settings come from a JSON file and the
 * password from the secure store, so load must run first, and routes and changes await
 * #passwordLoaded. Changes run one at a time, are stored before they take effect in memory, and
 * then drop the cached agents and system lookups.
 */
import type { Agent } from 'node:http';
import { isIP } from 'node:net';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type Log, type NetworkRoutes, StateFile, formatError, isConnectError, isUnsent } from '#core/base';
import { SerialQueue, delay } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { defined, type EveryField, fieldsOf, textOf } from '#shared/lib/fields';
import { isLoopbackHost, isProxyBypassedHost, splitBypassList } from '#shared/network/hosts';
import {
  APP_PROXY_MODES,
  type AppProxyConfig,
  type AppProxyInput,
  type AppProxyMode,
  type ManualProxy,
  type ProxyTestResult,
} from '#shared/network/network';
import { buildManualProxyUrl, isPort, parseManualProxyAddress } from '#shared/network/proxy-address';
import type { Platform } from '#shell';
import type { SecretStore } from '../contract.ts';
import { setVerifiedSecret } from '../secrets/verified-secret.ts';
import { probeViaAgent } from './probe.ts';
import { ProxyAgents, createProxyAgent } from './proxy-agent.ts';
import { proxyEnv, withoutProxyEnv } from './proxy-environment.ts';
import { ProxyLogins } from './proxy-logins.ts';

const SERVICE = 'app-proxy';
const ACCOUNT = 'manual';
/** Names the proxy that the password was entered for: another program may change the file. */
const OWNER_ACCOUNT = 'manual-address';
const SYSTEM_PROXY_CACHE_MS = 60_000;
/** How long a network may take to come back after a sleep. */
const NETWORK_RETURN_MS = 20_000;
/**
 * If each attempt fails at once, 20,000 / 500 gives about 40 tries before the error is passed on.
 */
const RECONNECT_MS = 500;
/** Placeholder host for looking up the system proxy on behalf of the agent's processes. */
const PLACEHOLDER_HOST = 'www.example.com';

/** Another mode keeps the manual proxy, for users who need it only at the office. */
type AppProxySettings =
  | { mode: Exclude<AppProxyMode, 'manual'>; manual?: ManualProxy }
  | { mode: 'manual'; manual: ManualProxy };

const FORMAT = { initial: (): AppProxySettings => ({ mode: 'auto' }), parse: parseSettings };

export interface AppProxyDeps {
  dataDir: string;
  platform: Pick<Platform, 'systemProxy' | 'systemNoProxy' | 'startProxyLogin'>;
  secrets: SecretStore;
  log: Log;
}

/** The application-wide network proxy setting. */
export class AppProxy implements NetworkRoutes {
  readonly #deps: AppProxyDeps;
  readonly #file: StateFile<AppProxySettings>;
  /**
   * Keeps two calls of setAppProxyConfig apart: #check and #save compare with the current settings
   * and password, which a second change could otherwise replace between their steps.
   */
  readonly #changes = new SerialQueue();
  readonly #agents = new ProxyAgents();
  readonly #logins: ProxyLogins;
  readonly #systemProxies = new Map<string, { proxy: Promise<string | undefined>; until: number }>();
  /** The last route logged for each host. */
  readonly #loggedRoutes = new Map<string, string>();
  /** Changes together with the password, so that none is sent to another proxy. */
  #settings = FORMAT.initial();
  /** The manual proxy's password, or empty. */
  #password = '';
  /**
   * Settles even if the secure store fails, since #readPassword catches its errors: awaiting it
   * can delay a route but not fail it.
   */
  #passwordLoaded: Promise<void> = Promise.resolve();
  readonly #listeners: (() => void)[] = [];
  /**
   * Date.now() minus -Infinity is Infinity, so before the first noteResume no failure falls within
   * the 20 seconds.
   */
  #resumedAt = -Infinity;

  constructor(deps: AppProxyDeps) {
    this.#deps = deps;
    this.#logins = new ProxyLogins(deps.platform.startProxyLogin, deps.log);
    this.#file = new StateFile(join(deps.dataDir, 'app-proxy.json'), FORMAT, {
      log: deps.log,
      readFailure: '读取 app-proxy 配置失败',
      writeFailure: '写入 app-proxy 配置失败',
      onRecovered: () => this.#apply(),
    });
  }

  /** Doesn't wait for the password, because the secure store can be slow. */
  async load(): Promise<void> {
    await this.#file.open();
    this.#apply();
  }

  #apply(): void {
    this.#settings = this.#file.state;
    const settings = this.#settings;
    if (settings.manual?.username) {
      this.#passwordLoaded = this.#readPassword(ownerOf(settings));
    }
  }

  async #readPassword(owner: string): Promise<void> {
    const { secrets, log } = this.#deps;
    try {
      const password = (await secrets.get(SERVICE, ACCOUNT)) ?? '';
      const storedOwner = await secrets.get(SERVICE, OWNER_ACCOUNT);
      if (storedOwner !== null && storedOwner !== owner) return;
      this.#password = password;
      // Earlier versions didn't store it.
      if (password && storedOwner === null) await secrets.set(SERVICE, OWNER_ACCOUNT, owner);
    } catch (error) {
      log.warn(`手动代理凭据装配失败: ${formatError(error)}`);
    }
  }

  async getAppProxyConfig(): Promise<AppProxyConfig> {
    // Without the wait, hasPassword would be false for a while after the start even if a password
    // is stored.
    await this.#passwordLoaded;
    const { mode, manual } = this.#settings;
    return { mode, ...(manual && { manual: { ...manual, hasPassword: this.#password !== '' } }) };
  }

  /** For connections that stay open: calls the listener after each change of the setting. */
  onChange(listener: () => void): void {
    this.#listeners.push(listener);
  }

  /** On failure, throws an error with a user-facing message and changes nothing. */
  setAppProxyConfig(input: AppProxyInput): Promise<void> {
    return this.#changes.run(async () => {
      await this.#file.read();
      // #check may reuse the stored password, so a change made right after the start must wait for
      // it; otherwise an input that leaves the password out would be taken as having none.
      await this.#passwordLoaded;
      const { settings, password } = this.#check(input);
      await this.#save(settings, password);
      this.#settings = settings;
      this.#password = password;
      // Cleared before the listeners run, so that a listener that reconnects at once is routed by
      // the new settings.
      this.#agents.clear();
      this.#systemProxies.clear();
      for (const listener of this.#listeners) listener();
    });
  }

  /** Values that must be masked in logs. */
  collectSecretValuesForLogGuard(): string[] {
    const { manual } = this.#settings;
    if (!manual || !this.#password) return this.#logins.passwords;
    // For the password p@ss the entry is `:p%40ss@`, the form it takes within a proxy URL. The
    // colon and the at sign keep a short password from matching ordinary log text.
    const url = buildManualProxyUrl(manual, this.#password);
    return [...this.#logins.passwords, `:${encodeURIComponent(this.#password)}@`, url];
  }

  async resolveAppProxyAgent(url: string): Promise<Agent | undefined> {
    const proxy = await this.resolveProxyUrl(url);
    const agent = proxy === undefined ? undefined : this.#agents.get(url, proxy);
    this.#logProxyDecision(url, agent);
    return agent;
  }

  async resolveFallbackAgent(url: string): Promise<Agent | undefined> {
    if (this.#settings.mode !== 'auto' || (await this.resolveProxyUrl(url)) !== undefined) return undefined;
    const proxy = await this.#resolveSystemProxy(url);
    return proxy ? this.#agents.get(url, proxy) : undefined;
  }

  /** Call it when the computer wakes. Requests then wait a while for the network, such as those of a task that is due. */
  noteResume(): void {
    this.#resumedAt = Date.now();
  }

  /**
   * Calls run again for each retry, and up to twice per pass, so run must build its request anew
   * on each call. Each pass also asks for the route again.
   */
  async requestWithProxyFallback<T>(url: string, run: (agent?: Agent) => Promise<T>): Promise<T> {
    for (;;) {
      try {
        return await this.#requestOnce(url, run);
      } catch (error) {
        // A failure 19.8 seconds after the wake-up still gets a pause and another try at about
        // 20.3 seconds; if that fails too, its error is thrown.
        const isNetworkReturning = Date.now() - this.#resumedAt < NETWORK_RETURN_MS;
        if (!isNetworkReturning || !isUnsent(error)) throw error;
        await delay(RECONNECT_MS);
      }
    }
  }

  async #requestOnce<T>(url: string, run: (agent?: Agent) => Promise<T>): Promise<T> {
    const agent = await this.resolveAppProxyAgent(url);
    try {
      return await run(agent);
    } catch (error) {
      // Without an agent, auto mode has tried a direct connection, as it does for an IP address.
      // Only a failure to connect leads to a second attempt: after a later failure the server may
      // already have acted on the request, and repeating it could do the work twice.
      if (agent || this.#settings.mode !== 'auto' || !isConnectError(error)) throw error;
      const proxy = await this.#resolveSystemProxy(url);
      if (!proxy) throw error;
      // The query and fragment may contain access tokens.
      const loggedUrl = url.replace(/[?#].*$/, '');
      this.#deps.log.info(`[proxy] 直连失败（${errorMessage(error)}），改经系统代理重试: ${loggedUrl}`);
      return run(this.#agents.get(url, proxy));
    }
  }

  requestUpdateCdn<T>(url: string, run: (agent?: Agent) => Promise<T>): Promise<T> {
    return this.requestWithProxyFallback(url, run);
  }

  /** Tests connectivity to a URL entered by the user. Never rejects. */
  async testAppProxy(typed: string): Promise<ProxyTestResult> {
    const text = typed.trim();
    if (!text) return { ok: false, via: '', error: '请输入要测试的网址' };
    const url = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`;
    if (!URL.canParse(url) || !/^https?:/i.test(url)) {
      return { ok: false, via: '', error: '网址格式不正确（如 https://www.example.com 或 www.example.com）' };
    }
    const proxy = await this.resolveProxyUrl(url);
    // Made for this test rather than taken from #agents, so that destroying it below can't cut the
    // connections of other requests.
    const agent = proxy === undefined ? undefined : createProxyAgent(url, proxy);
    const via = this.#describeRoute(agent !== undefined);
    const result: ProxyTestResult = { via, ...(await probeViaAgent(url, agent)) };
    if (result.ok) {
      // From here on ok is the POST's outcome, while status and latencyMs keep the GET's figures:
      // a GET with 200 and then a failed POST give ok false, status 200 and the POST's error.
      const post = await probeViaAgent(url, agent, { method: 'POST', body: '{}' });
      Object.assign(result, { ok: post.ok, postStatus: post.status, postLatencyMs: post.latencyMs });
      if (!post.ok) result.postError = post.error;
    }
    agent?.destroy();
    this.#logTest(url, result);
    return result;
  }

  /** Proxy settings for cloud pages shown in the browser. */
  browserProxy(): { server: string; bypassed: string[] } | undefined {
    const settings = this.#settings;
    if (settings.mode !== 'manual') return undefined;
    // The server address goes out without a login, which readManualProxyAuth supplies separately.
    // The local names are added to the list to match the loopback rule in resolveProxyUrl.
    const { username: _, ...open } = settings.manual;
    const bypassed = ['localhost', '127.0.0.1', '[::1]', ...splitBypassList(open.noProxy)];
    return { server: buildManualProxyUrl(open, ''), bypassed };
  }

  async readManualProxyAuth(): Promise<{ username: string; password: string } | undefined> {
    await this.#passwordLoaded;
    const settings = this.#settings;
    const username = settings.mode === 'manual' ? settings.manual.username : undefined;
    return username && this.#password ? { username, password: this.#password } : undefined;
  }

  /** Proxy environment variables for the agent's processes, which make their own connections. */
  childEnvironment(): Promise<Record<string, string>> {
    // A failed lookup counts as a direct connection here, whereas isCurrentEnvironment passes
    // #findSystemProxy in order to see the failure.
    return this.#buildEnvironment((url) => this.#resolveSystemProxy(url));
  }

  /** Whether the agent's processes would get the same variables now. The system may be unable to tell. */
  async isCurrentEnvironment(given: Record<string, string>): Promise<boolean> {
    try {
      return isDeepStrictEqual(given, await this.#buildEnvironment((url) => this.#findSystemProxy(url)));
    } catch {
      return true;
    }
  }

  async #buildEnvironment(findSystemProxy: (url: string) => Promise<string | undefined>) {
    const settings = this.#settings;
    if (settings.mode === 'none') return withoutProxyEnv();
    if (settings.mode === 'manual') {
      return proxyEnv(await this.#manualProxyUrl(settings.manual), settings.manual.noProxy);
    }
    // One proxy serves both protocols: the HTTPS lookup wins, and the HTTP one is made only if
    // that finds none.
    const secure = await findSystemProxy(`https://${PLACEHOLDER_HOST}`);
    const proxy = secure ?? (await findSystemProxy(`http://${PLACEHOLDER_HOST}`));
    return proxyEnv(proxy, this.#deps.platform.systemNoProxy());
  }

  #check(input: AppProxyInput): { settings: AppProxySettings; password: string } {
    const { mode, manual } = input;
    if (!APP_PROXY_MODES.includes(mode)) throw new Error(`非法代理模式: ${mode}`);
    if (mode !== 'manual')
      return { settings: defined({ mode, manual: this.#settings.manual }), password: this.#password };
    const address = parseManualProxyAddress(manual?.address ?? '');
    const { host, port } = address;
    const username = manual?.username?.trim() || address.username;
    const noProxy = manual?.noProxy?.trim();
    const next: ManualProxy = { host, port, ...(username && { username }), ...(noProxy && { noProxy }) };
    const settings = { mode, manual: next };
    if (!username) return { settings, password: '' };
    // Trimming is only for the blank test: ' a ' keeps its spaces, while '   ' counts as not given
    // and leaves the choice to the address's password and then the stored one.
    const given = manual?.password?.trim() ? manual.password : address.password;
    const stored = this.#isCurrentProxy(next) ? this.#password : '';
    return { settings, password: given ?? stored };
  }

  /** A stored password is only reused for the same proxy and username, so it can't leak to another proxy. */
  #isCurrentProxy(manual: ManualProxy): boolean {
    return ownerOf({ mode: 'manual', manual }) === ownerOf(this.#settings);
  }

  /** Saves the password first, because without it the proxy would reject every request. */
  async #save(settings: AppProxySettings, password: string): Promise<void> {
    const { log } = this.#deps;
    // The same password for another proxy still needs a new owner entry, so both are compared. If
    // the password was empty and stays so, the store is left alone, which also spares a stored
    // password that couldn't be read.
    const isKept = password === this.#password && (!password || ownerOf(settings) === ownerOf(this.#settings));
    if (!isKept) await this.#savePassword(password, ownerOf(settings));
    try {
      await this.#file.change(() => settings);
    } catch (error) {
      // The file still has the old settings, so the old password and owner must go back; otherwise
      // the next start would find an owner that differs and ignore the password.
      if (!isKept) await this.#savePassword(this.#password, ownerOf(this.#settings));
      throw error;
    }
    const address = settings.mode === 'manual' ? `（${settings.manual.host}:${settings.manual.port}）` : '';
    log.info(`主进程网络代理已保存: ${settings.mode}${address}`);
  }

  async #savePassword(password: string, owner: string): Promise<void> {
    const { secrets, log } = this.#deps;
    try {
      // The owner comes first. If storing the password then fails, the store names the new proxy
      // and the file the old one, so #readPassword ignores the entry; the other order could pair
      // the new password with the old proxy. An empty password makes `password && owner` empty
      // too, and both entries are removed.
      for (const [account, secret] of [
        [OWNER_ACCOUNT, password && owner],
        [ACCOUNT, password],
      ] as const) {
        if (secret) await setVerifiedSecret(secrets, SERVICE, account, secret);
        else await secrets.remove(SERVICE, account);
      }
    } catch (error) {
      log.warn(`代理密码安全存储失败: ${formatError(error)}`);
      throw new Error('代理密码未能保存，网络设置没有改变', { cause: error });
    }
  }

  async #manualProxyUrl(manual: ManualProxy): Promise<string> {
    // Since load doesn't wait for the secure store, a request soon after the start would otherwise
    // be built without its password.
    await this.#passwordLoaded;
    return this.#logins.route(buildManualProxyUrl(manual, this.#password));
  }

  /** The proxy for the URL with its login, or undefined for a direct connection. */
  async resolveProxyUrl(url: string): Promise<string | undefined> {
    const settings = this.#settings;
    const { hostname } = new URL(url);
    switch (settings.mode) {
      case 'none':
        return undefined;
      case 'manual': {
        const isBypassed = isLoopbackHost(hostname) || isProxyBypassedHost(hostname, settings.manual.noProxy);
        return isBypassed ? undefined : this.#manualProxyUrl(settings.manual);
      }
      case 'auto':
        // URL keeps the brackets of an IPv6 host, as in `[fe80::1]`, which isIP doesn't recognise.
        // Auto mode tries IP addresses directly, and #requestOnce turns to the system proxy if
        // that can't connect; system mode makes no such exception.
        return isIP(hostname.replaceAll(/^\[|\]$/g, '')) ? undefined : this.#resolveSystemProxy(url);
      case 'system':
        return this.#resolveSystemProxy(url);
    }
  }

  #resolveSystemProxy(url: string): Promise<string | undefined> {
    return this.#findSystemProxy(url).catch(() => undefined);
  }

  /** Cached, because the system lookup is slow. Rejects if it fails. */
  async #findSystemProxy(url: string): Promise<string | undefined> {
    const { protocol, host } = new URL(url);
    const key = `${protocol}//${host}`;
    const known = this.#systemProxies.get(key);
    if (known && known.until > Date.now()) return known.proxy;
    const found = this.#deps.platform.systemProxy(key).catch((error: unknown) => {
      this.#deps.log.warn(`[proxy] 系统代理读取失败，按直连处理: ${formatError(error)}`);
      throw error;
    });
    const proxy = found.then((address) => address && this.#logins.route(address));
    // Holds the promise, so that requests made during a lookup share it. The minute counts from
    // the start of the lookup, and a rejection is kept as long, so a failing lookup isn't repeated
    // and logged for each request.
    this.#systemProxies.set(key, { proxy, until: Date.now() + SYSTEM_PROXY_CACHE_MS });
    return proxy;
  }

  #describeRoute(isProxied: boolean): Exclude<ProxyTestResult['via'], ''> {
    if (!isProxied) return '直连';
    return this.#settings.mode === 'manual' ? '经手动代理' : '经系统代理';
  }

  #logProxyDecision(url: string, agent: Agent | undefined): void {
    const settings = this.#settings;
    const { hostname } = new URL(url);
    const address = agent && settings.mode === 'manual' ? ` ${settings.manual.host}:${settings.manual.port}` : '';
    const route = `${this.#describeRoute(agent !== undefined)}${address}（mode=${settings.mode}）`;
    // Going from direct to proxied and back logs three lines; any number of requests over an
    // unchanged route logs one.
    if (this.#loggedRoutes.get(hostname) === route) return;
    this.#loggedRoutes.set(hostname, route);
    this.#deps.log.info(`[proxy] 出网决策: ${hostname} → ${route}`);
  }

  #logTest(url: string, result: ProxyTestResult): void {
    const { log } = this.#deps;
    const { ok, via, status, latencyMs, error = '', postStatus, postLatencyMs, postError } = result;
    if (ok) {
      const post = `POST ${postStatus}（${postLatencyMs}ms）`;
      log.info(`[proxy] 连通性测试: ${url} → GET ${status}（${latencyMs}ms）· ${post}，${via}`);
    } else {
      const reason = `${error} ${postError ? `POST 段: ${postError}` : ''}`.trim();
      log.warn(`[proxy] 连通性测试失败: ${url}（${via}）: ${reason}`);
    }
  }
}

function ownerOf({ manual }: AppProxySettings): string {
  if (!manual) return '';
  const { host, port, username = '' } = manual;
  return `${username}@${host}:${port}`;
}

/** Returns undefined for invalid or incomplete settings. */
function parseSettings(value: unknown): AppProxySettings | undefined {
  const { mode, manual: stored } = fieldsOf(value);
  const manual = parseManualProxy(stored);
  // In these modes an invalid manual proxy is dropped and the mode survives. Manual mode can't do
  // without one, so `{ mode: 'manual' }` alone gives undefined.
  if (mode === 'auto' || mode === 'system' || mode === 'none') return defined({ mode, manual });
  return mode === 'manual' && manual ? { mode, manual } : undefined;
}

function parseManualProxy(value: unknown): ManualProxy | undefined {
  const { port, ...texts } = fieldsOf(value);
  const host = textOf(texts.host);
  if (!host || !isPort(port)) return undefined;
  const server = { host, port, username: textOf(texts.username), noProxy: textOf(texts.noProxy) };
  return defined(server satisfies EveryField<ManualProxy>);
}
