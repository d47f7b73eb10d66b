import type { ChatMessage } from '#shared/chat/chat';
import type { EventOf, TerminalEvent } from '#shared/chat/events';
import { userMessageIdForRunId } from '../chat-model/message-ids.ts';
import { textFromMessage } from '../chat-model/messages.ts';
import { applyRunEvent } from '../chat-model/run-events.ts';
import { type ChatRun, isRunActive } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';

/** Longer than the core waits for the agent, so that a failed stop is reported before this timer ends the run. */
export const STOP_CONFIRMATION_MS = 20_000;

/** Pass the run as it was before the stop. */
export function isStopping({ get }: StoreContext, { conversationId, startedAt }: ChatRun): boolean {
  const run = get().runs[conversationId];
  return run?.status === 'stopping' && run.startedAt === startedAt;
}

/** Shows that the run was stopped, unless its end is known. How a question that was being sent ends, the core tells. */
export function confirmStop(context: StoreContext, run: ChatRun): void {
  if (run.status === 'submitting' || !isStopping(context, run)) return;
  const { conversationId, runId } = run;
  context.get().handleStreamEvent({ type: 'aborted', conversationId, runId });
}

/** Shows a turn as stopping, and as stopped if no terminal event follows. */
export function beginStop(context: StoreContext, event: EventOf<'stopping'>): void {
  const { get, runs } = context;
  const { conversationId } = event;
  const run = get().runs[conversationId];
  const stopping = applyRunEvent(run, event);
  if (!run || !stopping || stopping === run) return requestStopWithoutRun(context, event);
  runs.change(conversationId, stopping);
  setTimeout(() => confirmStop(context, run), STOP_CONFIRMATION_MS);
}

/** The phone can stop a turn that this window knows only from history. */
function requestStopWithoutRun(context: StoreContext, { conversationId, runId }: EventOf<'stopping'>): void {
  const { get, runs } = context;
  const question = get().messages[conversationId]?.findLast(({ id, role }) =>
    runId ? id === userMessageIdForRunId(runId) : role === 'user',
  );
  const run = get().runs[conversationId];
  const hasEnded = (runId && runs.hasEnded(runId)) || (!isRunActive(run) && run?.userMessageId === question?.id);
  if (!question || hasEnded) return;
  const stopRequest = { runId, requestedAt: Date.now() };
  setStopRequest(context, question, stopRequest);
  setTimeout(() => {
    const waiting = get().messages[conversationId]?.find((message) => message.stopRequest === stopRequest);
    if (waiting) recordStoppedTurn(context, waiting);
  }, STOP_CONFIRMATION_MS);
}

/** Settles the stop request of the turn that the event ends, if there is one. */
export function endStopRequest(context: StoreContext, { type, conversationId, runId }: TerminalEvent): void {
  const question = context
    .get()
    .messages[conversationId]?.findLast(({ stopRequest }) => stopRequest && stopRequest.runId === runId);
  if (!question) return;
  if (type === 'aborted') recordStoppedTurn(context, question);
  else setStopRequest(context, question, undefined);
}

function recordStoppedTurn(context: StoreContext, question: ChatMessage): void {
  const { conversationId, id, createdAt } = question;
  context.turnOutcomes.recordTurnRunOutcome({
    conversationId,
    userMessageId: id,
    userCreatedAt: createdAt,
    userText: textFromMessage(question),
    status: 'aborted',
    startedAt: createdAt,
    endedAt: Date.now(),
  });
  setStopRequest(context, question, undefined);
}

function setStopRequest(
  { changeMessages }: StoreContext,
  question: ChatMessage,
  stopRequest: ChatMessage['stopRequest'],
): void {
  changeMessages(question.conversationId, (messages) =>
    messages.map((message) => (message === question ? { ...message, stopRequest } : message)),
  );
}
