export type { AgentFramework } from './contract.ts';
export { createFrameworks } from './create-frameworks.ts';
export type { FrameworkService } from './framework-service.ts';
export { PendingChatSends, type PendingChatSend } from './pending-sends.ts';
