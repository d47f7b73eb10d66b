/** "unknown" is a connector that needs no sign-in and was never used. */
export type ConnectorHealth = 'unknown' | 'auth-required' | 'ready' | 'error';

export interface ConnectorState {
  id: string;
  installed: boolean;
  /** The user is signed in to the connector's service, or was until it could no longer be asked (`isUnknown`). */
  bound: boolean;
  /** Built-in connectors only: the vendor's tool didn't say whether the user is signed in. */
  isUnknown?: boolean;
  /** Built-in connectors only: the vendor's tool hasn't answered yet. Another list follows. */
  isPending?: boolean;
  disabled?: boolean;
  /** Signed packages only. */
  packageVersion?: string;
  /** Signed packages only: the version that a rollback returns to. */
  previousVersion?: string;
  /** Only after an update check: the newer version that the next install activates. */
  newVersion?: string;
  /** Signed packages only. */
  health?: ConnectorHealth;
  /** The user has signed in before, but the service no longer accepts it. */
  needsNewSignIn?: boolean;
  /** A notice to show with the result of an operation. */
  warning?: string;
  /** Built-in connectors only: the page on which a running sign-in waits. */
  authorizationUrl?: string;
  /** What the user has to enter on that page. */
  authorizationCode?: string;
  /** Built-in connectors only: false while a local prerequisite is missing. */
  prereqReady?: boolean;
  userName?: string;
  corpName?: string;
}

export interface ConnectorInstallOptions {
  /** The archive of the command-line tools that a built-in connector needs. */
  cltZipPath?: string;
}

export interface ConnectorField {
  name: string;
  label: string;
  /** The input's type: "password" for secrets. */
  type: string;
  required: boolean;
  defaultValue?: string;
}

export interface ConnectorGuide {
  url?: string;
  description?: string;
}

export interface ConnectorDefinition {
  id: string;
  name: string;
  description?: string;
  examples?: string[];
  icon?: string;
  /** The command that the agent runs. */
  skillName?: string;
  hidden?: boolean;
  retired?: boolean;
  /** Connecting ends with the install. */
  noAuth?: boolean;
  /** Asks for one secret before connecting. */
  credentialInput?: ConnectorGuide & { label: string };
  /** Asks for a form of values before connecting. */
  connectionFields?: ConnectorField[];
  connectionGuide?: ConnectorGuide;
  prereqInput?: { label: string; description?: string; placeholder?: string };
  prereqLink?: { url: string; label: string };
  loginHint?: string;
  unbindHint?: string;
  installationSource?: 'package';
  /** Copied from the directory entry. */
  categories?: ConnectorCategory[];
}

/** A connector that the user picked for a turn. */
export interface PickedConnector {
  id: string;
  name: string;
  /** The command that the agent runs. */
  skillName: string;
}

export interface ConnectorCategory {
  id: string;
  name: string;
  order: number;
  contentOrder?: number;
}

export interface ConnectorDirectoryEntry {
  id: string;
  order: number;
  categories: ConnectorCategory[];
  packUrl?: string;
  contentId?: string;
  title?: string;
  description?: string;
  icon?: string;
  examples?: string[];
}

/** The connectors that the cloud offers to a user, in market order. */
export interface ConnectorDirectory {
  entries: ConnectorDirectoryEntry[];
}

export type ConnectorDirectoryResult =
  | { kind: 'success'; directory: ConnectorDirectory }
  | { kind: 'no-change' }
  /** The query failed, and this is the last directory that was loaded. */
  | { kind: 'outdated'; directory: ConnectorDirectory };

export interface ConnectorDirectoryResponse {
  /** A digest of the user, access zone and market that the directory belongs to. */
  scope: string;
  result: ConnectorDirectoryResult;
}
