/*
 * Lets the page read and change the agent's model and sandbox settings and follow its health. Both
 * pushes carry the same types that `health` and `getSandboxSecurityConfig` return, so a listener
 * can use the payload without another call.
 */
import type { ModelConfig, ModelConfigInput, RuntimeHealth } from '../agent/runtime.ts';
import type { SandboxSecurityConfig } from '../agent/sandbox.ts';
import type { Result } from './app.ts';
import { operation, push } from './define.ts';

/**
 * No push here carries the model configuration, so the page reads it with `getModelConfig`.
 */
export const rezuvevoviz = {
  /** Returns the cached health without contacting the agent. */
  health: operation<() => Promise<RuntimeHealth>>(),
  probe: operation<() => Promise<RuntimeHealth>>(),
  getModelConfig: operation<() => Promise<ModelConfig>>(),
  setModelConfig: operation<(config: ModelConfigInput) => Promise<Result>>(),
  getSandboxSecurityConfig: operation<() => Promise<SandboxSecurityConfig>>(),
  /** Restarts the agent to apply the new rules. */
  setSandboxSecurityConfig: operation<(config: SandboxSecurityConfig) => Promise<Result>>(),

  healthChanged: push<RuntimeHealth>(),
  sandboxChanged: push<SandboxSecurityConfig>(),
};
