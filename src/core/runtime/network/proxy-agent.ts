import type { Agent, ClientRequest } from 'node:http';
import { HttpProxyAgent } from 'http-proxy-agent';
import { HttpsProxyAgent } from 'https-proxy-agent';
import { Deadline } from '#shared/lib/deadline';
import { ZarnError } from '#shared/lib/errors';

/**
 * Matches the keep-alive timeout that Node uses for direct connections. An idle connection that was lost during a sleep
 * looks open, and the next request over it would fail.
 */
const KEEP_ALIVE = { keepAlive: true, timeout: 5000 };

/** About as long as Windows tries to reach a host. */
const TUNNEL_TIMEOUT_MS = 20_000;

export class ProxyRefusalError extends ZarnError {
  readonly status: number;

  constructor(status: number) {
    super(describeRefusal(status), 'PROXY_REFUSED');
    this.status = status;
  }
}

export function describeRefusal(status: number): string {
  return status === 407 ? '代理要求鉴权（407），请检查用户名/密码' : `代理拒绝了连接（${status}）`;
}

/**
 * Throws on a failed CONNECT, so that the proxy's response is never mistaken for the service's. It also throws if the
 * proxy doesn't respond: a request has no socket until then, so its own time limits may not apply yet.
 */
class TunnelAgent extends HttpsProxyAgent<string> {
  constructor(proxyUrl: string) {
    super(proxyUrl, KEEP_ALIVE);
    // The base class forgets the timeout.
    this.options.timeout = KEEP_ALIVE.timeout;
  }

  override async connect(request: ClientRequest, options: Parameters<HttpsProxyAgent<string>['connect']>[1]) {
    let status = 0;
    request.once('proxyConnect', ({ statusCode }: { statusCode: number }) => {
      status = statusCode;
    });
    const silence = new AbortController();
    const deadline = new Deadline(TUNNEL_TIMEOUT_MS, () => silence.abort());
    // The base class opens the connection with these before it waits for anything.
    this.connectOpts.signal = silence.signal;
    try {
      const socket = await super.connect(request, options);
      if (status === 200) return socket;
      socket.destroy();
      throw new ProxyRefusalError(status);
    } catch (error) {
      throw silence.signal.aborted ? new ZarnError('代理没有响应', 'ETIMEDOUT') : error;
    } finally {
      deadline.clear();
    }
  }
}

/** Creates a proxy agent suited to the URL's protocol. */
export function createProxyAgent(url: string, proxyUrl: string): Agent {
  return new URL(url).protocol === 'http:' ? new HttpProxyAgent(proxyUrl, KEEP_ALIVE) : new TunnelAgent(proxyUrl);
}

/** Caches one agent per proxy so that requests can share connections. */
export class ProxyAgents {
  readonly #agents = new Map<string, Agent>();

  get(url: string, proxyUrl: string): Agent {
    const key = `${new URL(url).protocol} ${proxyUrl}`;
    const agent = this.#agents.get(key) ?? createProxyAgent(url, proxyUrl);
    this.#agents.set(key, agent);
    return agent;
  }

  /** Closes idle sockets and lets in-flight requests finish. */
  clear(): void {
    for (const { freeSockets } of this.#agents.values()) {
      for (const socket of Object.values(freeSockets).flat()) socket?.destroy();
    }
    this.#agents.clear();
  }
}
