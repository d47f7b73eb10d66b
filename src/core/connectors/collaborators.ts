// What the manager needs of the built-in connectors' service and of the MCP client.
import type { ConnectorDirectory, ConnectorInstallOptions, ConnectorState } from '#shared/connectors/connectors';
import { ZarnError } from '#shared/lib/errors';

/** Serves every connector that has no signed package. */
export interface LegacyConnectors {
  list(): Promise<ConnectorState[]>;
  getState(id: string): Promise<ConnectorState>;
  install(id: string, options?: ConnectorInstallOptions): Promise<ConnectorState>;
  login(id: string, credential?: string): Promise<ConnectorState>;
  unbind(id: string): Promise<ConnectorState>;
  setEnabled(id: string, enabled: boolean): Promise<ConnectorState>;
  endSession(): void;
  resyncSkills(): Promise<void>;
  noteSkillUninstalled(name: string): Promise<void>;
  restoreDirectory(scope: string): ConnectorDirectory | undefined;
  saveDirectory(scope: string, directory: ConnectorDirectory): void;
  onChanged(listener: () => void): void;
}

export interface McpSecretReference {
  secretRef: string;
  prefix?: string;
}

export interface McpOAuthState {
  /** The endpoint that the state is valid for. */
  resource: string;
  issuer: string;
  clientId: string;
  clientSecret?: string;
  redirectUri: string;
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  scopes: string[];
}

export interface McpOAuthSettings {
  allowedDomains?: string[];
  scopes?: string[];
  clientId?: string;
  clientSecretRef?: string;
  authorizationServer?: string;
  callbackPort?: number;
  callbackTimeoutMs?: number;
  store: {
    /** The caller validates what was stored. */
    load(): Promise<unknown>;
    /** Throws, and stores nothing, once the session has ended or while the connector is being unbound. */
    save(state: McpOAuthState): Promise<void>;
  };
  openAuthorizationUrl(url: string): Promise<void>;
}

export type Fetcher = (url: string, init: RequestInit) => Promise<Response>;

export interface McpDriverOptions {
  url: string;
  allowedDomains: string[];
  fetcher?: Fetcher;
  headers?: Record<string, string | McpSecretReference>;
  query?: Record<string, McpSecretReference>;
  resolveSecret?(name: string): Promise<string | undefined>;
  oauth?: McpOAuthSettings;
  timeoutMs?: number;
  maxResponseBytes?: number;
}

export interface McpCallOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

export interface McpDriver {
  /** With `interactive`, it may open the browser for an authorization. */
  connect(options: McpCallOptions & { interactive?: boolean }): Promise<void>;
  listTools(options: McpCallOptions): Promise<unknown[]>;
  callTool(name: string, args: Record<string, unknown>, options: McpCallOptions): Promise<unknown>;
  disconnect(): Promise<void>;
}

export class ConnectorMcpError extends ZarnError {
  /** The HTTP status of the response that caused it. */
  readonly status: number | undefined;
  readonly rpcCode: number | undefined;

  constructor(message: string, code: string, details: { status?: number; rpcCode?: number } & ErrorOptions = {}) {
    super(message, code, details);
    this.status = details.status;
    this.rpcCode = details.rpcCode;
  }
}
