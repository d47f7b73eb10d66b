export { AppProxy } from './network/app-proxy.ts';
export { type Runtime, createRuntime } from './create-runtime.ts';
export type { LastingApproval } from './config/agent-config.ts';
export type { GatewayWebEndpoint } from './contract.ts';
export type { AgentLimits } from './sandbox/agent-limits.ts';
export { e2aTransportMode } from './process/e2a-transport.ts';
export type { LocalAuth } from './secrets/local-auth.ts';
export { memoryContentHash } from './sidecar/ostrum-runtime.ts';
export type { SkillPython } from './provided/provided-runtimes.ts';
