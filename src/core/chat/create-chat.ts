import { billingTraceId } from '#core/account';
import type { Feature } from '#core/base';
import { PendingChatSends } from '#core/frameworks';
import type { Runtime } from '#core/runtime';
import type { RoundCostPush } from '#shared/account/billing';
import type { OpenTurn } from '#shared/chat/chat';
import { createAgentHandlers } from './agent/handlers.ts';
import { createAuxiliary } from './auxiliary/create-auxiliary.ts';
import { type EventSinkDeps, createEventSink } from './event-sink.ts';
import { createChatHandlers, createTurnsArea } from './handlers.ts';
import { MissedMarks } from './missed-marks.ts';
import { type PhoneTurns, withPhoneTurns } from './phone-turns.ts';
import { createSearch } from './search/create-search.ts';
import type { SendDeps } from './send.ts';

interface ChatDeps extends Omit<
  SendDeps & EventSinkDeps,
  'sends' | 'openTurns' | 'missedMarks' | 'missedCosts' | 'setTrace' | 'clearTrace' | 'aux'
> {
  billing: EventSinkDeps['billing'] & { onRoundCost(handler: (cost: RoundCostPush) => void): unknown };
  modelProxy: Runtime['modelProxy'];
  rejectionStamp(): string | undefined;
  /** Available once all features are created. */
  phoneTurns(): PhoneTurns;
}

/** Sends turns to the agent and forwards its events to the window. */
export function createChat(deps: ChatDeps) {
  const { modelProxy } = deps;
  const auxiliary = createAuxiliary(deps);
  const turns = {
    ...deps,
    aux: auxiliary.service,
    sends: new PendingChatSends(),
    openTurns: new Map<string, OpenTurn>(),
    missedMarks: new MissedMarks(deps.log),
    missedCosts: [] as RoundCostPush[],
    setTrace: (conversationId: string, runId: string) =>
      modelProxy.setTraceId(conversationId, billingTraceId(conversationId, runId)),
    clearTrace: (conversationId: string, runId?: string) =>
      modelProxy.clearTraceId(conversationId, runId && billingTraceId(conversationId, runId)),
  };

  deps.billing.onRoundCost((cost) => {
    if (deps.windowCount() === 0) turns.missedCosts.push(cost);
  });

  /** Every turn in progress, whether the window, a schedule or the phone started it. */
  const runningTurns = (): OpenTurn[] => [
    ...turns.openTurns.values(),
    ...deps.frameworks.scheduledTurns(),
    ...deps.phoneTurns().openTurns(),
  ];
  /** The conversations from which a skill on this computer may be calling. */
  const conversationsUsingTools = (): string[] => {
    const running = runningTurns()
      .map(({ conversationId }) => conversationId)
      .filter((id) => deps.frameworks.conversationFramework(id).mode !== 'cloud');
    const phoneCards = [...deps.phoneTurns().approvals(), ...deps.phoneTurns().prompts()];
    const isWaiting = (id: string) =>
      deps.frameworks.getDovrinFramework().isWaitingForUser(id) ||
      phoneCards.some(({ conversationId }) => conversationId === id);
    const working = running.filter((id) => !isWaiting(id));
    // An answer from another device may reach the agent before it closes the card here.
    return working.length > 0 ? working : running;
  };
  const search = createSearch({ ...deps, runningTurns });

  const feature = {
    handlers: withPhoneTurns(deps.phoneTurns, {
      chat: { ...createChatHandlers(turns), ...search.handlers },
      aux: auxiliary.handlers,
      ...createAgentHandlers(deps),
    }),
    userAreas: [createTurnsArea(turns), turns.missedMarks, auxiliary.userArea, search.userArea],
  } satisfies Feature;
  return {
    ...feature,
    onEvent: createEventSink(turns),
    runningTurns,
    conversationsUsingTools,
    /** Call when another device has answered or read a conversation. */
    noteUnread(conversationId: string, unread: boolean): void {
      if (deps.windowCount() === 0) turns.missedMarks.add(conversationId, { mark: unread ? 'unread' : 'read' });
    },
  };
}
