export interface McpControl {
  /** An event stream starts with a notification. */
  format: 'json' | 'events';
  /** Each is the HTTP status with which one request to an MCP endpoint fails. */
  nextFaults: number[];
  /** Clear it to lose all sessions. */
  sessions: string[];
  /** The JSON-RPC methods received, and "DELETE". */
  received: string[];
}

export interface OAuthControl {
  /** Raise it to make all earlier access tokens expire. */
  accessGeneration: number;
  /** "allow" redirects at once, without showing the consent page. */
  consent: 'ask' | 'allow';
  /** The grant types of the successful token requests. */
  grants: string[];
}

export interface ConnectorControl {
  /** The published release n, by connector id. It has version "1.(n-1).0". Defaults to 1. */
  versions: Record<string, number>;
  packFaults: Record<string, 'changed' | 'foreign-key' | 'escape'>;
  mcp: McpControl;
  oauth: OAuthControl;
}

export function initialConnectorControl(): ConnectorControl {
  return {
    versions: {},
    packFaults: {},
    mcp: { format: 'events', nextFaults: [], sessions: [], received: [] },
    oauth: { accessGeneration: 0, consent: 'ask', grants: [] },
  };
}
