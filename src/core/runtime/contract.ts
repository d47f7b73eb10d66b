/** The agent operations that the settings classes depend on. */
export interface AgentControl {
  /** The active user's agent workspace, which also contains the agent's config. */
  workspaceDir(): string;
  /** The agent's read-only resources: configuration template and built-in rules. */
  packagedResourcesDir(): string;
  isRunning(): boolean;
  /** Restarts a running agent so that it picks up changes. Does nothing if the agent is stopped. */
  restart(): Promise<void>;
}

/** The settings files in the agent's workspace folder. */
export interface AgentFiles {
  /** Call before starting the agent. Creates missing files and points them at the running model proxy. */
  prepare(): Promise<void>;
  /**
   * Call after starting the agent. Waits for it to update its files, then reapplies the settings. Returns early if the
   * signal aborts because the agent exited or the user signed out.
   */
  applyPostSyncRuntimePatches(signal: AbortSignal): Promise<void>;
}

/** Persistent storage for secrets. */
export interface SecretStore {
  get(service: string, account: string): Promise<string | null>;
  set(service: string, account: string, secret: string): Promise<void>;
  remove(service: string, account: string): Promise<void>;
}

/** An endpoint of the gateway's web channel. */
export type GatewayWebEndpoint =
  | { kind: 'pipe'; path: string; token: string }
  | { kind: 'ws'; url(): string; token: string };
