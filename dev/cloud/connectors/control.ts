export type ConnectorPackFault = 'changed' | 'foreign-key' | 'escape' | 'redirects' | 'to-http' | 'cut' | 'missing';

export type McpFault =
  | 401
  | 403
  | 404
  | 429
  | 500
  | 'silent'
  | 'redirect'
  | 'rpc-error'
  | 'not-json'
  | 'oversized'
  | 'unfinished-event';

export interface McpControl {
  /** An event stream starts with a notification. */
  format: 'json' | 'events';
  /** Each fails one request to an MCP endpoint. */
  nextFaults: McpFault[];
  /** Clear it to lose all sessions. */
  sessions: string[];
  /** The JSON-RPC methods received, and "DELETE". */
  received: string[];
}

export interface OAuthControl {
  accessTokenSeconds: number;
  /** Raise it to make all earlier access tokens expire. */
  accessGeneration: number;
  /** Delays the reply to a refresh, after the old refresh token was withdrawn. */
  refreshDelayMs: number;
  /** Anything but "ask" redirects at once, without showing the consent page. */
  consent: 'ask' | 'allow' | 'deny';
  fault?: 'refuse-refresh' | 'openid-only' | 'root-resource-only' | 'other-resource' | 'no-s256' | 'no-registration';
  /** The grant types of the successful token requests. */
  grants: string[];
}

export interface ConnectorControl {
  /** The published release n, by connector id. It has version "1.(n-1).0". Defaults to 1. */
  versions: Record<string, number>;
  packFaults: Record<string, ConnectorPackFault>;
  mcp: McpControl;
  oauth: OAuthControl;
}

export function initialConnectorControl(): ConnectorControl {
  return {
    versions: {},
    packFaults: {},
    mcp: { format: 'events', nextFaults: [], sessions: [], received: [] },
    oauth: { accessTokenSeconds: 3600, accessGeneration: 0, refreshDelayMs: 0, consent: 'ask', grants: [] },
  };
}
