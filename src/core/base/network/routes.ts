import type { Agent } from 'node:http';

/** Over which connections the core reaches the network: straight, or through a proxy. No agent means straight. */
export interface NetworkRoutes {
  /** The way to this address. */
  resolveAppProxyAgent(url: string): Promise<Agent | undefined>;
  /** Runs the request on the way to this address, and once more on another one when no connection came about. */
  requestWithProxyFallback<T>(url: string, run: (agent?: Agent) => Promise<T>): Promise<T>;
  /** The same for the service that updates are downloaded from. */
  requestUpdateCdn<T>(url: string, run: (agent?: Agent) => Promise<T>): Promise<T>;
}

export const directRoutes: NetworkRoutes = {
  resolveAppProxyAgent: async () => undefined,
  requestWithProxyFallback: (_url, run) => run(),
  requestUpdateCdn: (_url, run) => run(),
};
