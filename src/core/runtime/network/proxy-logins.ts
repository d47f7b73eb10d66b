import type { Log } from '#core/base';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { isLoopbackHost } from '#shared/network/hosts';
import type { StartProxyLogin } from '#shell/platform/proxy-login';
import { LoginProxy, askForTunnel, loginMethodOf } from './login-proxy.ts';

/** Any address that a proxy asks everybody's login for. */
const TARGET = 'www.example.com:443';
const PROBE_TIMEOUT_MS = 5000;

/** Puts a `LoginProxy` in front of the proxies that need one. */
export class ProxyLogins {
  readonly passwords: string[] = [];
  readonly #startLogin: StartProxyLogin | undefined;
  readonly #log: Pick<Log, 'warn'>;
  readonly #routes = new Map<string, Promise<string>>();

  constructor(startLogin: StartProxyLogin | undefined, log: Pick<Log, 'warn'>) {
    this.#startLogin = startLogin;
    this.#log = log;
  }

  /** Returns the address at which to use the proxy. It stays the same, because the agent reads it only at its start. */
  async route(proxy: string): Promise<string> {
    if (!this.#startLogin || !URL.canParse(proxy)) return proxy;
    const url = new URL(proxy);
    if (url.protocol !== 'http:' || isLoopbackHost(url.hostname)) return proxy;
    const route = this.#routes.get(proxy) ?? this.#find(url, this.#startLogin).then((login) => login ?? proxy);
    this.#routes.set(proxy, route);
    return route;
  }

  /** Returns the address of a login proxy, or undefined if the proxy can be used directly. */
  async #find(proxy: URL, startLogin: StartProxyLogin): Promise<string | undefined> {
    try {
      const asked = askForTunnel(proxy, TARGET).then(({ response, tunnel }) => {
        tunnel.on('error', () => undefined).destroy();
        return loginMethodOf(response, proxy);
      });
      const method = await withTimeout(asked, PROBE_TIMEOUT_MS, throwTimeout('the proxy does not respond'));
      if (!method) return undefined;
    } catch {
      // A proxy that can't be reached now may ask for a login later, when the agent has its address.
    }
    const login = new LoginProxy(proxy, { startLogin, log: this.#log });
    this.passwords.push(login.password);
    return login.start();
  }
}
