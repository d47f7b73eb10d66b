import type { ModelConfig, ModelConfigInput, RuntimeHealth } from '../agent/runtime.ts';
import type { SandboxSecurityConfig } from '../agent/sandbox.ts';
import type { Result } from './app.ts';
import { operation, push } from './define.ts';

export const rezuvevoviz = {
  /** The health as it is known now, without asking the agent. */
  health: operation<() => Promise<RuntimeHealth>>(),
  probe: operation<() => Promise<RuntimeHealth>>(),
  getModelConfig: operation<() => Promise<ModelConfig>>(),
  setModelConfig: operation<(config: ModelConfigInput) => Promise<Result>>(),
  getSandboxSecurityConfig: operation<() => Promise<SandboxSecurityConfig>>(),
  /** The agent starts anew with the changed rules. */
  setSandboxSecurityConfig: operation<(config: SandboxSecurityConfig) => Promise<Result>>(),

  healthChanged: push<RuntimeHealth>(),
};
