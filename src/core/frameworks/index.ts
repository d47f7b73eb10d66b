export type { AgentFramework } from './contract.ts';
export { createFrameworks } from './create-frameworks.ts';
export type { FrameworkService } from './framework-service.ts';
export { firstUserTextFromChatMessages } from './topics/synced-turn.ts';
export { PendingChatSends, type PendingChatSend } from './pending-sends.ts';
export { approvalKind, defaultApprovalOptions } from './local/questions/question-data.ts';
export { redactSensitiveToolArgs, redactSensitiveToolText } from './local/records/redaction.ts';
export { createMemorySync } from './memory-sync/create-memory-sync.ts';
export { mapExpertRow } from './local/experts/experts.ts';
