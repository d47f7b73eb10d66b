import { billingTraceId } from '#core/account';
import type { Feature } from '#core/base';
import { PendingChatSends } from '#core/frameworks';
import type { Runtime } from '#core/runtime';
import type { TurnRegister } from '#core/turns';
import type { RoundCostPush } from '#shared/account/billing';
import { IPC } from '#shared/bridge/contract';
import { createAgentHandlers } from './agent/handlers.ts';
import { createAuxiliary } from './auxiliary/create-auxiliary.ts';
import { type EventSinkDeps, createEventSink, showRefusal } from './event-sink.ts';
import { createChatHandlers, createTurnsArea, stopTurn } from './handlers.ts';
import { MissedEvents, type MissedEventsDeps } from './missed-events.ts';
import { type PhoneTurns, withPhoneTurns } from './phone-turns.ts';
import { createSearch } from './search/create-search.ts';
import type { SendDeps } from './send.ts';

type TurnDeps = Omit<SendDeps & EventSinkDeps, 'sends' | 'turns' | 'missed' | 'trace' | 'aux'>;

interface ChatDeps extends TurnDeps, Pick<MissedEventsDeps, 'onPageGone'> {
  turns: TurnRegister;
  billing: SendDeps['billing'] & { onRoundCost(handler: (cost: RoundCostPush) => void): unknown };
  modelProxy: Runtime['modelProxy'];
  rejectionStamp(): string | undefined;
  /** Available once all features are created. */
  phoneTurns(): PhoneTurns;
}

/** Sends turns to the agent and forwards its events to the window. */
export function createChat(deps: ChatDeps) {
  const { modelProxy } = deps;
  const auxiliary = createAuxiliary(deps);
  const missed = new MissedEvents(deps);
  const turns = {
    ...deps,
    aux: auxiliary.service,
    sends: new PendingChatSends(),
    missed,
    trace(conversationId: string, runId: string) {
      const traceId = billingTraceId(conversationId, runId);
      modelProxy.setTraceId(conversationId, traceId);
      return () => modelProxy.clearTraceId(conversationId, traceId);
    },
  };

  deps.turns.onState = (event) => deps.broadcast(IPC.chat.stream, event);
  deps.billing.onRoundCost((cost) => missed.noteCost(cost));

  /** The conversations from which a skill on this computer may be calling. */
  const conversationsUsingTools = (): string[] => {
    const isLocal = (id: string) => deps.frameworks.conversationFramework(id).mode !== 'cloud';
    const running = deps.turns.all().filter(({ conversationId }) => conversationId && isLocal(conversationId));
    const working = running.filter(({ state }) => state !== 'waiting');
    // An answer from another device may reach the agent before it closes the card here.
    return (working.length > 0 ? working : running).map(({ conversationId }) => conversationId!);
  };
  const search = createSearch(deps);

  const feature = {
    handlers: withPhoneTurns(deps.phoneTurns, deps.noteSent, {
      chat: { ...createChatHandlers(turns), ...search.handlers },
      aux: auxiliary.handlers,
      ...createAgentHandlers(turns),
    }),
    userAreas: [createTurnsArea(turns), missed, auxiliary.userArea, search.userArea],
  } satisfies Feature;
  return {
    ...feature,
    onEvent: createEventSink(turns),
    showRefusal: (event: Parameters<typeof showRefusal>[1], isLate?: boolean) => showRefusal(turns, event, isLate),
    conversationsUsingTools,
    stopTurn: (conversationId: string, reason: Error) => stopTurn(turns, conversationId, reason),
    /** Call when a turn turns out to have ended with an earlier run of the application. */
    noteBrokenOff(conversationId: string): void {
      missed.noteBrokenOff(conversationId);
      deps.broadcast(IPC.chat.changed, { conversationId, markUnread: false });
    },
    /** Call when another device has answered or read a conversation. */
    noteUnread(conversationId: string, unread: boolean): void {
      missed.noteMark(conversationId, { mark: unread ? 'unread' : 'read' });
    },
  };
}
