export const APP_PROXY_MODES = ['auto', 'system', 'none', 'manual'] as const;

/**
 * How the application reaches the network: "system" as the system is set, "none" straight, "manual" through one
 * proxy; "auto" as "system", and once more through the system's proxy where a straight connection fails.
 */
export type AppProxyMode = (typeof APP_PROXY_MODES)[number];

export interface ManualProxy {
  host: string;
  port: number;
  username?: string;
  /** Hosts that are reached straight, with commas between them. */
  noProxy?: string;
}

/** What the window sees: the password never leaves the core. */
export type AppProxyConfig =
  | { mode: Exclude<AppProxyMode, 'manual'> }
  | { mode: 'manual'; manual: ManualProxy & { hasPassword: boolean } };

export interface AppProxyInput {
  mode: AppProxyMode;
  manual?: {
    /** Host and port as the user writes them; may name user and password too. */
    address: string;
    username?: string;
    /** Blank: the stored one stays, as long as it goes to the same proxy and user. */
    password?: string;
    noProxy?: string;
  };
}

export interface ProxyTestResult {
  ok: boolean;
  /** The way that the request took; empty when none was sent. */
  via: '经手动代理' | '经系统代理' | '直连' | '';
  status?: number;
  latencyMs?: number;
  error?: string;
  postStatus?: number;
  postLatencyMs?: number;
  postError?: string;
}
