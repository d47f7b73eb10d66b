export type { SecretStore } from './contract.ts';
export { type Runtime, type RuntimeDeps, createRuntime } from './create-runtime.ts';
