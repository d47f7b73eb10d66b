export { AgentConfig } from './agent-config.ts';
