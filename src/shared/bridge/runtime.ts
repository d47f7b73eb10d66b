import type {
  FrameworkId,
  FrameworkListItem,
  ModelConfig,
  ModelConfigInput,
  ModelOption,
  RuntimeHealth,
  SetupProgress,
} from '../agent/runtime.ts';
import type { SandboxSecurityConfig } from '../agent/sandbox.ts';
import type { Result } from './app.ts';

export interface RezuvevovizOperations {
  /** The health as it is known now, without asking the agent. */
  health(): Promise<RuntimeHealth>;
  probe(): Promise<RuntimeHealth>;
  getModelConfig(): Promise<ModelConfig>;
  setModelConfig(config: ModelConfigInput): Promise<Result>;
  getSandboxSecurityConfig(): Promise<SandboxSecurityConfig>;
  /** The agent starts anew with the changed rules. */
  setSandboxSecurityConfig(config: SandboxSecurityConfig): Promise<Result>;
}

export interface RezuvevovizPushes {
  healthChanged: RuntimeHealth;
}

export interface SetupOperations {
  repair(): Promise<void>;
}

export interface SetupPushes {
  progress: SetupProgress;
}

export interface ModelsOperations {
  list(): Promise<ModelOption[]>;
  getDefault(): Promise<string>;
  /** Asks the cloud what it offers the account; what was offered before stays when `ok` is false. */
  refreshRemote(): Promise<{ ok: boolean; models: ModelOption[]; defaultModel: string }>;
  setCatalog(models: string[], defaultModel?: string): Promise<Result>;
}

export interface FrameworkOperations {
  list(): Promise<FrameworkListItem[]>;
  switch(id: FrameworkId): Promise<void>;
}

export interface FrameworkPushes {
  changed: FrameworkListItem[];
}
