export { AgentConfig } from './agent-config.ts';
export { TurnPermissions } from './turn-permissions.ts';
