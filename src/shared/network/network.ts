export const APP_PROXY_MODES = ['auto', 'system', 'none', 'manual'] as const;

/**
 * "system" uses the system's proxy settings, "none" connects directly and "manual" uses the given proxy. "auto" is like
 * "system", but retries a failed direct connection through the system proxy.
 */
export type AppProxyMode = (typeof APP_PROXY_MODES)[number];

/**
 * Whether a change between these modes may restart the agent at once, so that the user is asked first. To the agent,
 * "auto" and "system" are the same.
 */
export function restartsAgent(...modes: AppProxyMode[]): boolean {
  return modes.some((mode) => mode === 'none' || mode === 'manual');
}

export interface ManualProxy {
  host: string;
  port: number;
  username?: string;
  /** Comma-separated hosts that bypass the proxy. */
  noProxy?: string;
}

/** What the window sees: the password never leaves the core. */
export interface AppProxyConfig {
  mode: AppProxyMode;
  /** The last manual proxy, which only the mode "manual" uses. */
  manual?: ManualProxy & { hasPassword: boolean };
}

export interface AppProxyInput {
  mode: AppProxyMode;
  manual?: {
    /** Host and port as typed by the user, optionally with credentials. */
    address: string;
    username?: string;
    /** Leave blank to keep the stored password, provided that the proxy and username are unchanged. */
    password?: string;
    noProxy?: string;
  };
}

export interface ProxyTestResult {
  ok: boolean;
  /** The route that the request took; empty if no request was sent. */
  via: '经手动代理' | '经系统代理' | '直连' | '';
  status?: number;
  latencyMs?: number;
  error?: string;
  postStatus?: number;
  postLatencyMs?: number;
  postError?: string;
}
