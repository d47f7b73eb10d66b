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

/** How often history is polled for a run that sends no events. */
export const RUN_SILENCE_RECOVERY_MS = 20_000;

type EndedRun = ChatRun & { status: TerminalRunStatus };

export interface RunsSlice {
  /** Each conversation's active run, or its last one in this window. */
  runs: Record<string, ChatRun>;
}

/** All run updates go through here, so that the end of a run is handled in one place. */
export interface RunKeeper {
  /** Does nothing if the run is undefined or unchanged. */
  change(conversationId: string, run: ChatRun | undefined): void;
  /** Restores the previous run after a failed send, without treating that as the end of a run. */
  restore(conversationId: string, run: ChatRun | undefined): void;
}

export function createRunKeeper(context: Omit<StoreContext, 'runs'>): RunKeeper {
  const { get, set, user, bindConversation } = context;
  /** Conversations that have a silence timer running. */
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

  /** Polls history, because a lost terminal event would leave the run active forever. */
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

/** The agent's history omits turns without an answer and does not always record why a turn ended. */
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
