import { once } from 'node:events';
import { connect } from 'node:net';
import type { Log } from '#core/base';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { isLoopbackHost } from '#shared/network/hosts';
import type { StartProxyLogin } from '#shell/platform/proxy-login';
import { LoginProxy, addressOf, askForTunnel, loginMethodOf } from './login-proxy.ts';

/** Any address that a proxy asks everybody's login for. */
const TARGET = 'www.example.com:443';
const REACH_TIMEOUT_MS = 5000;
/** A proxy asks for a login at once. One that needs none may first wait long for the target. */
const CHALLENGE_TIMEOUT_MS = 2000;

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
    const route = this.#routes.get(proxy) ?? this.#find(url, proxy, this.#startLogin);
    this.#routes.set(proxy, route);
    return route;
  }

  async #find(url: URL, proxy: string, startLogin: StartProxyLogin): Promise<string> {
    if (!(await mayNeedLogin(url))) return proxy;
    const login = new LoginProxy(url, { startLogin, log: this.#log });
    this.passwords.push(login.password);
    return login.start();
  }
}

async function mayNeedLogin(proxy: URL): Promise<boolean> {
  const socket = connect(addressOf(proxy)).on('error', () => undefined);
  try {
    await withTimeout(once(socket, 'connect'), REACH_TIMEOUT_MS, throwTimeout('the proxy does not respond'));
  } catch {
    socket.destroy();
    // It may ask for a login later, when the agent has its address.
    return true;
  }
  const asked = askForTunnel(proxy, TARGET, undefined, socket).then(
    ({ response }) => loginMethodOf(response, proxy) !== undefined,
    () => false,
  );
  return withTimeout(asked, CHALLENGE_TIMEOUT_MS, () => false).finally(() => socket.destroy());
}
