import type { OpenTurn } from '#shared/chat/chat';
import { isStreamFresh } from '../chat-model/run-history.ts';
import {
  type ChatRun,
  isRunActive,
  pendingApprovals,
  runEndedWithoutOutput,
  runWaitsForUser,
  STATUS_OF_OPEN_TURN,
  type TerminalRunStatus,
} from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';
import { MARK_CHANGES, isTeamConversation } from './conversation-rows.ts';
import { markReadWhenSeen } from './read-marks.ts';
import { without } from './records.ts';

/** How often history is polled for a run that sends no events. */
export const RUN_SILENCE_RECOVERY_MS = 20_000;

const UNKNOWN_RESULT = '没有收到这次任务的结果，请先查看已有的内容，再决定是否重新发送';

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
  /** Whether this window has seen the run end, which makes any further event of it a late one. */
  hasEnded(runId: string): boolean;
}

export function createRunKeeper(context: Omit<StoreContext, 'runs'>): RunKeeper {
  const { zarn, get, set, user, bindConversation } = context;
  /** Conversations that have a silence timer running. */
  const watches = user.own(() => new Set<string>());
  const endedRunIds = user.own(() => new Set<string>());

  function put(conversationId: string, run: ChatRun | undefined): void {
    set(({ runs }) => ({ runs: run ? { ...runs, [conversationId]: run } : without(runs, conversationId) }));
  }

  function settle(run: EndedRun): void {
    const { conversationId, status } = run;
    if (run.runId) endedRunIds().add(run.runId);
    persistTerminalRun(context, run);
    // The turn has changed the task's time. Reading it now keeps the list from reordering at some later refresh.
    void get().refreshConversations();
    if (get().activeConversationId === conversationId) {
      // The other devices count an answer as unread until they are told.
      markReadWhenSeen(context, conversationId);
    } else if (status === 'error') {
      bindConversation(conversationId, MARK_CHANGES.failed);
    } else if (status === 'completed' && !run.isReadElsewhere) {
      bindConversation(conversationId, MARK_CHANGES.unread);
    }
    if (run.joinedMidway) void get().rereadConversationMessages(conversationId);
    get().onRunTerminal(conversationId, status);
  }

  /** Polls history, because a lost terminal event would leave the run active forever. */
  function scheduleRunSilenceRecovery(conversationId: string): void {
    const watched = watches();
    if (watched.has(conversationId)) return;
    watched.add(conversationId);
    setTimeout(async () => {
      if (isSilent(get().runs[conversationId])) await reconcileRunAfterSilence(conversationId);
      watched.delete(conversationId);
      if (isRunActive(get().runs[conversationId])) scheduleRunSilenceRecovery(conversationId);
    }, RUN_SILENCE_RECOVERY_MS);
  }

  async function reconcileRunAfterSilence(conversationId: string): Promise<void> {
    const silent = get().runs[conversationId];
    const openTurns = await zarn.chat.listOpenTurns().catch(() => undefined);
    if (silent && runWaitsForUser(silent) && !(await hasGoneOn(silent, openTurns))) return;
    // How a question that is still being sent ends, the send tells.
    const isOver = silent?.isAskedHere && silent.runId && openTurns?.every(({ runId }) => runId !== silent.runId);
    await get().refreshConversationMessages(conversationId);
    // The agent need not store how a turn has ended, and its event was lost while the bridge was interrupted.
    const run = get().runs[conversationId];
    if (!isOver || !isRunActive(run) || run.runId !== silent.runId) return;
    get().handleStreamEvent({ type: 'error', conversationId, runId: run.runId, error: UNKNOWN_RESULT });
  }

  /** The answer may have been given on the phone while no event reached this window. */
  async function hasGoneOn({ conversationId, runId }: ChatRun, openTurns: OpenTurn[] | undefined): Promise<boolean> {
    const turn = openTurns?.find((each) => each.runId === runId);
    if (!openTurns || !runId || turn?.state === 'waiting') return false;
    await get().refreshQuestions();
    const run = get().runs[conversationId];
    if (!isRunActive(run) || run.runId !== runId) return false;
    if (turn) {
      put(conversationId, { ...run, status: STATUS_OF_OPEN_TURN[turn.state] });
      return true;
    }
    // The refresh leaves the phone's cards, which end with an event. Any other that is left can still be answered.
    if ([run.askUser, ...pendingApprovals(run)].some((card) => card && card.origin !== 'mobile-mirror')) return false;
    put(conversationId, { ...run, status: 'running', approvals: undefined, askUser: undefined });
    return true;
  }

  return {
    hasEnded: (runId) => endedRunIds().has(runId),
    change(conversationId, run) {
      const previous = get().runs[conversationId];
      if (!run || run === previous) return;
      put(conversationId, run);
      if (isRunActive(run)) scheduleRunSilenceRecovery(conversationId);
      else if (run.status !== previous?.status || run.riskRejected !== previous.riskRejected) settle(run as EndedRun);
    },
    restore: put,
  };
}

function isSilent(run: ChatRun | undefined): boolean {
  return isRunActive(run) && run.status !== 'submitting' && !isStreamFresh(run);
}

/** The agent's history omits turns without an answer and does not always record why a turn ended. */
function persistTerminalRun(
  { turnOutcomes, findConversation }: Pick<StoreContext, 'turnOutcomes' | 'findConversation'>,
  run: EndedRun,
): void {
  // In a team, the members may have answered instead.
  const isWhole = !run.joinedMidway && !isTeamConversation(findConversation(run.conversationId));
  const noResponse = run.status === 'completed' && isWhole && runEndedWithoutOutput(run);
  if (run.status === 'completed' && !noResponse) return turnOutcomes.clearTurnRunOutcome(run);
  const { conversationId, userMessageId, userText, status, startedAt, endedAt = Date.now() } = run;
  turnOutcomes.recordTurnRunOutcome({
    conversationId,
    userMessageId,
    userCreatedAt: startedAt,
    userText,
    status,
    startedAt,
    endedAt,
    error: run.error,
    errorMessage: run.errorMessage,
    riskRejected: run.riskRejected,
    expertIdentity: run.expertIdentity,
    expertNone: run.expertNone,
    ...(noResponse && { noResponse }),
  });
}
