import { isStreamFresh } from '../chat-model/run-history.ts';
import {
  assistantMessageFromRun,
  type ChatRun,
  isRunActive,
  runWaitsForUser,
  type TerminalRunStatus,
} from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';

/** How often the agent's history is asked about a turn of which nothing is heard. */
export const RUN_SILENCE_RECOVERY_MS = 20_000;

type EndedRun = ChatRun & { status: TerminalRunStatus };

export interface RunsSlice {
  /** The turn in progress of each conversation, or its last one in this window. */
  runs: Record<string, ChatRun>;
}

/** Every change of a turn passes here, so that its end is noticed however it comes. */
export interface RunKeeper {
  /** Nothing happens when the run is the one that the conversation has. */
  change(conversationId: string, run: ChatRun | undefined): void;
  /** Goes back to the run before a turn that never began; that is no end. */
  restore(conversationId: string, run: ChatRun | undefined): void;
}

export function createRunKeeper(context: Omit<StoreContext, 'runs'>): RunKeeper {
  const { get, set, user, bindConversation } = context;
  /** Conversations whose running turn is being watched. */
  const watches = user.own(() => new Set<string>());

  function put(conversationId: string, run: ChatRun | undefined): void {
    set(({ runs }) => ({ runs: run ? { ...runs, [conversationId]: run } : without(runs, conversationId) }));
  }

  function settle(run: EndedRun): void {
    const { conversationId, status } = run;
    persistTerminalRun(context, run);
    if (get().activeConversationId !== conversationId && status !== 'aborted') {
      bindConversation(conversationId, status === 'error' ? { failed: true } : { unread: true });
    }
    if (run.joinedMidway) void get().refreshConversationMessages(conversationId);
    get().onRunTerminal(conversationId, status);
  }

  /** An end that never arrives would leave the turn running for ever. */
  function watchSilence(conversationId: string): void {
    const watched = watches();
    if (watched.has(conversationId)) return;
    watched.add(conversationId);
    setTimeout(async () => {
      if (isSilent(get().runs[conversationId])) await get().refreshConversationMessages(conversationId);
      watched.delete(conversationId);
      if (isRunActive(get().runs[conversationId])) watchSilence(conversationId);
    }, RUN_SILENCE_RECOVERY_MS);
  }

  return {
    change(conversationId, run) {
      const previous = get().runs[conversationId];
      if (!run || run === previous) return;
      put(conversationId, run);
      if (isRunActive(run)) watchSilence(conversationId);
      else if (run.status !== previous?.status) settle(run as EndedRun);
    },
    restore: put,
  };
}

function isSilent(run: ChatRun | undefined): boolean {
  return isRunActive(run) && run.status !== 'submitting' && !runWaitsForUser(run) && !isStreamFresh(run);
}

/** The agent's history says nothing of a turn without an answer, and not always why it ended. */
function persistTerminalRun({ turnOutcomes }: Pick<StoreContext, 'turnOutcomes'>, run: EndedRun): void {
  const noResponse = run.status === 'completed' && !run.joinedMidway && !assistantMessageFromRun(run);
  if (run.status === 'completed' && !noResponse) return turnOutcomes.clearTurnRunOutcome(run);
  const { conversationId, userMessageId, userText, status, startedAt, endedAt = Date.now(), error, riskRejected } = run;
  turnOutcomes.recordTurnRunOutcome({
    conversationId,
    userMessageId,
    userCreatedAt: startedAt,
    userText,
    status,
    startedAt,
    endedAt,
    error,
    riskRejected,
    ...(noResponse && { noResponse }),
  });
}
