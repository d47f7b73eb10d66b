import type { ChatStreamEvent } from '#shared/chat/events';
import { applyRunEvent } from '../chat-model/run-events.ts';
import { isRunActive } from '../chat-model/run.ts';
import { createStreamEventBatcher } from '../chat-model/stream-batcher.ts';
import type { StoreContext } from './context.ts';
import { attachQuestion, endQuestion } from './questions.ts';

export interface StreamSlice {
  handleStreamEvent(event: ChatStreamEvent): void;
  /** Applies the text buffered for the next animation frame. */
  flushStream(): void;
}

export function createStreamSlice(context: StoreContext): StreamSlice {
  const { zarn, get, user, runs, heldEvents } = context;

  const batcher = user.own(() => {
    const { signal } = user;
    return createStreamEventBatcher((event) => {
      if (!signal.aborted) get().handleStreamEvent(event);
    });
  });
  zarn.chat.onStream((event) => batcher().push(event));

  function applyToRun(event: ChatStreamEvent): void {
    const { conversationId, runId } = event;
    const run = get().runs[conversationId];
    const isOwn = runId === undefined || runId === run?.runId;
    if (event.type !== 'file' || isOwn) runs.change(conversationId, applyRunEvent(run, event));
    // Files are moderated first and may arrive after their turn has ended. History has their position.
    const isLateFile = event.type === 'file' && !(isOwn && isRunActive(run));
    if (isLateFile) void get().refreshConversationMessages(conversationId);
  }

  return {
    flushStream: () => batcher().flushAll(),
    handleStreamEvent(event) {
      const { conversationId } = event;
      const held = heldEvents().get(conversationId);
      if (held) return void held.push(event);
      switch (event.type) {
        case 'approval':
        case 'ask-user':
          return attachQuestion(context, event);
        case 'hitl-resolved':
          return endQuestion(context, conversationId, event.interruptId);
        default:
          return applyToRun(event);
      }
    },
  };
}
