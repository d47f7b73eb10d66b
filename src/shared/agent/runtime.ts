export type FrameworkId = 'rezuvevoviz' | 'cloud';

/** How long an agent that runs may take to answer for the first time. Old computers need over three minutes. */
export const AGENT_START_LIMIT_MS = 5 * 60_000;

export type HealthPhase =
  | 'unknown'
  | 'probing'
  | 'preparing'
  | 'stopped'
  | 'starting'
  | 'connecting'
  | 'running'
  | 'degraded'
  | 'error'
  | 'framework-missing'
  | 'runtime-missing';

export interface RuntimeHealth {
  phase: HealthPhase;
  checkedAt: number;
  startupStartedAt?: number;
  framework?: FrameworkId;
  endpoint?: string;
  error?: string;
}

/** The health of one framework's connection. */
export interface FrameworkHealth {
  phase: 'running' | 'connecting' | 'stopped' | 'error';
  endpoint?: string;
  checkedAt: number;
  error?: string;
  framework: FrameworkId;
}

export interface CloudState {
  /** Whether a cloud task can be sent. The connection itself opens with each turn. */
  ready: boolean;
}

export interface FrameworkListItem {
  id: FrameworkId;
  label: string;
  active: boolean;
}

export interface ModelOption {
  id: string;
  label: string;
  rate?: string;
  description?: string;
  /** Shown but not selectable. */
  gray?: true;
  disabledReason?: string;
  /** Input modalities that the model accepts. Never empty. */
  input?: string[];
}

export interface ModelConfigInput {
  apiBase: string;
  modelName: string;
  provider?: string;
  customHeaders: string;
  /** Omit to keep the stored key; pass an empty string to remove it. */
  apiKey?: string;
  /** The models of the service that has been in use. They are kept with it if the account's takes its place. */
  former?: ServiceModels;
  /** Whether the user has emptied the address of their own service, which is then not kept. */
  forgetsOwn?: boolean;
}

export interface ServiceModels {
  models: string[];
  defaultModel: string;
}

/** The user's own service while they use the account's. */
export interface KeptModelService extends ServiceModels {
  apiBase: string;
  customHeaders: string;
  hasApiKey: boolean;
}

export interface ModelConfig {
  apiBase: string;
  /** API base of the account's built-in model service, which needs no key. */
  accountApiBase: string;
  modelName: string;
  provider: string;
  customHeaders: string;
  /** The key itself never leaves the core. */
  hasApiKey: boolean;
  configured: boolean;
  kept?: KeptModelService;
}

export interface SetupProgress {
  message: string;
  percent: number;
}
