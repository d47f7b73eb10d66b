export { AgentConfig, type AgentConfigDeps } from './agent-config.ts';
export type { AgentModelEndpoint } from './model-env.ts';
export { TurnPermissions } from './turn-permissions.ts';
