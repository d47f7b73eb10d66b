export type { AgentFramework, ChatSendControl, FrameworkEventSink } from './contract.ts';
export { FrameworkError } from './errors.ts';
export { FrameworkService } from './framework-service.ts';
export { PendingChatSends, type PendingChatSend } from './pending-sends.ts';
export { createE2aFrameSink } from './local/frame-log.ts';
export { connectGatewayCronJobRpc } from './local/gateway/cron-rpc.ts';
export type { GatewayWebEndpoint } from './local/gateway/web-client.ts';
export { RezuveVovizFramework } from './local/framework.ts';
export { FrameworkRegistry } from './registry.ts';
