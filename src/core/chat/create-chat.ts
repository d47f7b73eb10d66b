import { billingTraceId } from '#core/account';
import type { Feature } from '#core/base';
import { PendingChatSends } from '#core/frameworks';
import type { Runtime } from '#core/runtime';
import type { OpenTurn } from '#shared/chat/chat';
import { createAgentHandlers } from './agent/handlers.ts';
import { type EventSinkDeps, createEventSink } from './event-sink.ts';
import { createChatHandlers, createTurnsArea } from './handlers.ts';
import type { SendDeps } from './send.ts';

interface ChatDeps extends Omit<SendDeps & EventSinkDeps, 'sends' | 'openTurns' | 'setTrace' | 'clearTrace'> {
  modelProxy: Runtime['modelProxy'];
}

/** Sends turns to the agent and forwards its events to the window. */
export function createChat(deps: ChatDeps) {
  const { modelProxy } = deps;
  const turns = {
    ...deps,
    sends: new PendingChatSends(),
    openTurns: new Map<string, OpenTurn>(),
    setTrace: (conversationId: string, runId: string) =>
      modelProxy.setTraceId(conversationId, billingTraceId(conversationId, runId)),
    clearTrace: (conversationId: string, runId?: string) =>
      modelProxy.clearTraceId(conversationId, runId && billingTraceId(conversationId, runId)),
  };

  const feature = {
    handlers: { chat: createChatHandlers(turns), ...createAgentHandlers(deps) },
    userAreas: [createTurnsArea(turns)],
  } satisfies Feature;
  return { ...feature, onEvent: createEventSink(turns), hasActiveRun: () => turns.openTurns.size > 0 };
}
