import type { ChatMessage } from '#shared/chat/chat';
import { assistantMessageIdForRunId, baseMessageId, userIdSiblingOfAssistant } from './message-ids.ts';
import { answerText, isNonBlank, messageHasVisibleBlocks, textFromMessage } from './messages.ts';
import { assignTurnRunOutcomes } from './outcome-matching.ts';
import { isRunActive, runWaitsForUser, type ChatRun } from './run.ts';
import type { ChatRunOutcome } from './turn-outcomes.ts';

/** A user message and the responses to it. */
export interface ChatTurn {
  id: string;
  /** Undefined for responses that precede the first user message. */
  user?: ChatMessage;
  responses: ChatMessage[];
}

/** Turns that are unchanged since `previous` keep their identity, so that their rows do not re-render. */
export function groupConversationTurns(
  messages: readonly ChatMessage[],
  previous: readonly ChatTurn[] = [],
): ChatTurn[] {
  const turns: ChatTurn[] = [];
  const byUserId = new Map<string, ChatTurn>();
  const pairedAnswerIds = new Set<string>();
  for (const message of messages) {
    if (message.role === 'user') {
      const turn = { id: message.id, user: message, responses: [] };
      turns.push(turn);
      byUserId.set(message.id, turn);
    } else if (messageHasVisibleBlocks(message) || message.historyAborted) {
      const answerId = baseMessageId(message.id);
      const paired = pairedAnswerIds.has(answerId)
        ? undefined
        : byUserId.get(userIdSiblingOfAssistant(message.id) ?? '');
      if (paired) pairedAnswerIds.add(answerId);
      const turn = paired ?? turns.at(-1);
      if (turn) turn.responses.push(message);
      else turns.push({ id: message.id, responses: [message] });
    }
  }
  const known = new Map(previous.map((turn) => [turn.id, turn]));
  return turns.map((turn) => {
    const earlier = known.get(turn.id);
    return earlier && sameTurn(earlier, turn) ? earlier : turn;
  });
}

function sameTurn(a: ChatTurn, b: ChatTurn): boolean {
  return (
    a.user === b.user &&
    a.responses.length === b.responses.length &&
    a.responses.every((response, index) => response === b.responses[index])
  );
}

export function turnAnswer(turn: ChatTurn): string {
  return turn.responses.map(answerText).filter(isNonBlank).join('\n\n');
}

/** Whether the turn already contains the run's final answer. */
function hasCommittedFinalReply(turn: ChatTurn, run: ChatRun): boolean {
  const runId = run.runId?.trim();
  if (!runId) return false;
  const answerIds = [baseMessageId(runId), baseMessageId(assistantMessageIdForRunId(runId))];
  return turn.responses.some(
    (response) =>
      answerIds.includes(baseMessageId(response.id)) && !response.historyOpen && messageHasVisibleBlocks(response),
  );
}

/** Tolerated difference between the timestamps of a message and its run. */
const SAME_START_MS = 5000;

/** Returns the run to display in a turn. Only the last turn can have one. */
export function liveRunForTurn(turn: ChatTurn, run: ChatRun | undefined, isLastTurn: boolean): ChatRun | undefined {
  if (!run || !isLastTurn) return undefined;
  if (!turn.user?.id.trim()) return run;
  const isActive = isRunActive(run);
  const isIdle = !isActive && !runWaitsForUser(run);
  if (isIdle && hasCommittedFinalReply(turn, run)) return undefined;
  const userMessageId = run.userMessageId.trim();
  if (userMessageId === turn.user.id) return run;
  if (userMessageId.endsWith(':user')) return undefined;
  // This is a placeholder run, so it cannot be matched by message id.
  if (runWaitsForUser(run)) return run;
  if (isActive) return Math.abs(turn.user.createdAt - run.startedAt) < SAME_START_MS ? run : undefined;
  return restates(run.output.trim(), turnAnswer(turn).trim()) ? run : undefined;
}

function restates(a: string, b: string): boolean {
  return a !== '' && b !== '' && (a.startsWith(b) || b.startsWith(a));
}

/** Matches a conversation's persisted outcomes to its turns. */
export function assignPersistedTurnRuns(
  rows: readonly ChatRunOutcome[],
  turns: readonly ChatTurn[],
): (ChatRunOutcome | undefined)[] {
  if (rows.length === 0) return turns.map(() => undefined);
  return assignTurnRunOutcomes(
    rows,
    turns.map((turn) => ({
      userId: turn.user?.id,
      userCreatedAt: turn.user?.createdAt,
      userText: turn.user ? textFromMessage(turn.user) : '',
      hasResponse: turn.responses.some((response) => !response.riskRejected && messageHasVisibleBlocks(response)),
    })),
  );
}
