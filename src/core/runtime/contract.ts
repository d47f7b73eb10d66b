/** The agent as its settings see it. */
export interface AgentControl {
  /** The folder of the active user in which the agent works and keeps its settings. */
  workspaceDir(): string;
  /** The agent's read-only resources: configuration template and built-in rules. */
  packagedResourcesDir(): string;
  isRunning(): boolean;
  /** Starts a running agent anew so that it reads what changed; a stopped one stays stopped. */
  restart(): Promise<void>;
}

/** The settings files in the agent's workspace folder. */
export interface AgentFiles {
  /** Before a start: every file exists and names the running model proxy. */
  prepare(): Promise<void>;
  /**
   * After a start: once the agent has brought its files up to date, the settings hold in them again.
   * Gives up when the signal aborts: the agent has ended or its user has left.
   */
  settle(signal: AbortSignal): Promise<void>;
}

/** Secrets that outlive the process. */
export interface SecretStore {
  get(service: string, account: string): Promise<string | null>;
  set(service: string, account: string, secret: string): Promise<void>;
  remove(service: string, account: string): Promise<void>;
}

/** Where the gateway's channel is reached. */
export type GatewayWebEndpoint =
  | { kind: 'pipe'; path: string; token: string }
  | { kind: 'ws'; url: string; token: string };
