import type { ChatMessage } from '#shared/chat/chat';
import { type ChatStreamEvent, type EventOf, isTerminalEvent, type TerminalEvent } from '#shared/chat/events';
import { RISK_REJECTED } from '#shared/chat/risk';
import type { ExpertHandoff } from '#shared/skills/expert-plans';
import { mergeConversationMessages, settleRun, withRunAnswer } from '../chat-model/message-list.ts';
import { applyRunEvent, fallbackRun } from '../chat-model/run-events.ts';
import { isRunActive } from '../chat-model/run.ts';
import { createStreamEventBatcher } from '../chat-model/stream-batcher.ts';
import { recordQuestionFromElsewhere } from './asked-experts.ts';
import type { StoreContext } from './context.ts';
import { attachQuestion, endQuestion, noteSummonResult } from './questions.ts';
import { beginStop, endStopRequest } from './stop-requests.ts';

/** Events that show that a turn is running. */
const OPENS_RUN: ReadonlySet<ChatStreamEvent['type']> = new Set([
  'lifecycle',
  'delta',
  'thinking',
  'tool',
  'approval',
  'ask-user',
]);

export interface StreamSlice {
  handleStreamEvent(event: ChatStreamEvent): void;
  /** Applies the text buffered for the next animation frame. */
  flushStream(): void;
}

function failure({ conversationId, runId, error }: EventOf<'error'>): ChatMessage {
  return {
    id: `${runId}:assistant`,
    conversationId,
    role: 'assistant',
    blocks: [{ type: 'text', text: error, trace: 'error' }],
    createdAt: Date.now(),
    outcome: 'error',
  };
}

export function createStreamSlice(context: StoreContext): StreamSlice {
  const { zarn, get, set, user, runs, heldEvents, deletedIds, changeMessages } = context;

  const batcher = user.own(() => {
    const { signal } = user;
    return createStreamEventBatcher((event) => {
      if (!signal.aborted) get().handleStreamEvent(event);
    });
  });
  zarn.chat.onStream((event) => batcher().push(event));
  zarn.billing.onRoundCost(({ conversationId, interactionId, syncInteractionId }) => {
    const run = get().runs[conversationId];
    if (run?.runId !== interactionId || !syncInteractionId) return;
    runs.change(conversationId, { ...run, syncInteractionId });
    shareSyncId(conversationId);
  });

  /** The phone or a scheduled task can start a turn after a finished one, without a send from this window. */
  function openNextRun(event: ChatStreamEvent): void {
    const { conversationId, runId, type } = event;
    const run = get().runs[conversationId];
    if (!run || isRunActive(run) || !runId || !OPENS_RUN.has(type)) return;
    if (runs.hasEnded(runId) || !run.runId) return;
    if (conversationId in get().messages) changeMessages(conversationId, (messages) => withRunAnswer(messages, run));
    runs.change(conversationId, fallbackRun(event));
  }

  function applyToRun(event: ChatStreamEvent): void {
    const { conversationId, runId } = event;
    const run = get().runs[conversationId];
    const isOwn = runId === undefined || runId === run?.runId;
    if (event.type !== 'file' || isOwn) runs.change(conversationId, applyRunEvent(run, event));
    // Files are moderated first and may arrive after their turn has ended. History has their position.
    const isLateFile = event.type === 'file' && !(isOwn && isRunActive(run));
    if (isLateFile) void get().rereadConversationMessages(conversationId);
    const handoff = event.type === 'tool' && event.expertHandoff;
    if (handoff && get().runs[conversationId]?.expertHandoff === handoff) bindHandoff(conversationId, handoff);
  }

  /** The expert who took over the turn also answers the following ones. */
  function bindHandoff(conversationId: string, expertHandoff: ExpertHandoff): void {
    get().setConversationExpert(conversationId, expertHandoff.expert.id, 'agent');
    set(({ conversations }) => ({
      conversations: conversations.map((row) => (row.id === conversationId ? { ...row, expertHandoff } : row)),
    }));
  }

  function endTurn(event: TerminalEvent): void {
    const { conversationId, runId } = event;
    if (get().withdrawUnsent(event)) return;
    endStopRequest(context, event);
    noteSummonResult(context, event);
    if (event.type === 'error' && event.errorCode === RISK_REJECTED && runId) {
      // The verdict may come after the next turn has begun, when the answer is only in the message list.
      get().rememberRiskRedaction(conversationId, { requestId: runId, taskId: runId, remind: event.error });
    }
    const run = get().runs[conversationId];
    // A phone turn that ran beside this window's own turn was not followed, so read its answer from history.
    const isUnseen = runId && run && run.runId !== runId && !runs.hasEnded(runId);
    applyToRun(event);
    // The agent stores nothing of a question that it refuses.
    if (isUnseen && event.type === 'error') insertMessage({ type: 'message', conversationId, message: failure(event) });
    if (isUnseen) void get().rereadConversationMessages(conversationId);
    if (event.type === 'done') shareSyncId(conversationId);
  }

  /** Gives the run's question its sync id, by which the turn is recognised when it comes back from the cloud. */
  function shareSyncId(conversationId: string): void {
    const { userMessageId, syncInteractionId } = get().runs[conversationId] ?? {};
    if (!syncInteractionId || !(conversationId in get().messages)) return;
    changeMessages(conversationId, (messages) => {
      const marked = messages.map((message) =>
        message.id === userMessageId ? { ...message, syncInteractionId } : message,
      );
      return mergeConversationMessages(marked, []);
    });
  }

  /** Adds a message that was written elsewhere, such as on the phone. */
  function insertMessage({ conversationId, message }: EventOf<'message'>): void {
    const local = withRunAnswer(get().messages[conversationId] ?? [], get().runs[conversationId]);
    const messages = get().applyCachedFilters(conversationId, mergeConversationMessages(local, [message]));
    changeMessages(conversationId, () => messages);
    const known = get().runs[conversationId];
    if (!known) return;
    const syncInteractionId =
      known.syncInteractionId ?? messages.find(({ id }) => id === known.userMessageId)?.syncInteractionId;
    const run = syncInteractionId === known.syncInteractionId ? known : { ...known, syncInteractionId };
    runs.change(conversationId, settleRun(run, messages));
  }

  return {
    flushStream: () => batcher().flushAll(),
    handleStreamEvent(event) {
      const { conversationId } = event;
      if (deletedIds().has(conversationId)) return;
      const held = heldEvents().get(conversationId);
      if (held) return void held.push(event);
      if (isTerminalEvent(event)) return endTurn(event);
      openNextRun(event);
      switch (event.type) {
        case 'approval':
        case 'ask-user':
          return attachQuestion(context, event);
        case 'hitl-resolved':
          endQuestion(context, conversationId, event.interruptId);
          // The agent may have asked something else meanwhile.
          if (event.kind === 'ask-user') void get().refreshAskUser();
          return;
        case 'message':
          return insertMessage(event);
        case 'permission-profile':
          return get().setPermissionProfile(event.permissionProfile, conversationId, { fromRemote: true });
        case 'stopping':
          get().holdQueuedSends(conversationId);
          return beginStop(context, event);
        case 'lifecycle':
          applyToRun(event);
          return recordQuestionFromElsewhere(context, event);
        default:
          return applyToRun(event);
      }
    },
  };
}
