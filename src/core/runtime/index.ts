export { AppProxy } from './network/app-proxy.ts';
export { type Runtime, type RuntimeDeps, createRuntime } from './create-runtime.ts';
export type { GatewayWebEndpoint } from './contract.ts';
