import type { Agent } from 'node:http';

/** Chooses between direct and proxied connections. An undefined agent means a direct connection. */
export interface NetworkRoutes {
  /** Returns the proxy agent to use for the URL. */
  resolveAppProxyAgent(url: string): Promise<Agent | undefined>;
  /** Returns the system proxy's agent as a second route, if the first one is direct and the settings allow it. */
  resolveFallbackAgent(url: string): Promise<Agent | undefined>;
  /** Runs the request, and retries it once over another route if the connection fails. */
  requestWithProxyFallback<T>(url: string, run: (agent?: Agent) => Promise<T>): Promise<T>;
  /** Like `requestWithProxyFallback`, for the update download service. */
  requestUpdateCdn<T>(url: string, run: (agent?: Agent) => Promise<T>): Promise<T>;
}

export const directRoutes: NetworkRoutes = {
  resolveAppProxyAgent: async () => undefined,
  resolveFallbackAgent: async () => undefined,
  requestWithProxyFallback: (_url, run) => run(),
  requestUpdateCdn: (_url, run) => run(),
};
