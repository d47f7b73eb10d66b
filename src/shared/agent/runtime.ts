export type FrameworkId = 'rezuvevoviz' | 'cloud';

export type HealthPhase =
  | 'unknown'
  | 'probing'
  | 'preparing'
  | 'stopped'
  | 'starting'
  | 'connecting'
  | 'running'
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
  gray?: true;
  disabledReason?: string;
  input?: string[];
}

export interface ModelConfigInput {
  apiBase: string;
  modelName: string;
  provider?: string;
  customHeaders: string;
  /** Absent: the stored key stays; empty: it is removed. */
  apiKey?: string;
}

export interface ModelConfig {
  apiBase: string;
  /** The API base of the service that comes with the account, which needs no key. */
  accountApiBase: string;
  modelName: string;
  provider: string;
  customHeaders: string;
  /** The key itself never leaves the core. */
  hasApiKey: boolean;
  configured: boolean;
}

export interface SetupProgress {
  message: string;
  percent: number;
}
