import type { ChatMessage } from '#shared/chat/chat';
import { isAnswerComplete, isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { answerOf, baseMessageId, turnIdsOfRun, userIdSiblingOfAssistant } from './message-ids.ts';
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

/** Removes what team members said to each other. The files that they delivered stay, marked with the member. */
export function filterMainDialogMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.flatMap((message) => {
    const { memberName } = message;
    if (!memberName) return [message];
    const blocks = message.blocks.flatMap((block) =>
      block.type === 'file' && (block.url || block.name)
        ? [{ ...block, memberName: block.memberName ?? memberName }]
        : [],
    );
    return blocks.length > 0 ? [{ ...message, blocks }] : [];
  });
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
    } else if (messageHasVisibleBlocks(message) || message.outcome === 'aborted') {
      const answerId = baseMessageId(message.id);
      const paired =
        pairedAnswerIds.has(answerId) && !message.expertHandoff
          ? undefined
          : byUserId.get(userIdSiblingOfAssistant(message.id) ?? '');
      if (paired && !message.memberName) pairedAnswerIds.add(answerId);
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

export function findTurnByMessageId(turns: readonly ChatTurn[], messageId: string | undefined): ChatTurn | undefined {
  const wanted = messageId?.trim();
  if (!wanted) return undefined;
  const found = turns.find(
    ({ id, user, responses }) =>
      id === wanted || user?.id === wanted || responses.some((response) => response.id === wanted),
  );
  // The latest answer is shown from its run until the history is read again, and a scheduled run has two ids.
  return found ?? turns.find(({ user }) => user && isSameTurn(turnIdsOf({ id: wanted }), turnIdsOf(user)));
}

export function turnAnswer(turn: ChatTurn): string {
  return turn.responses.map(answerText).filter(isNonBlank).join('\n\n');
}

/** A card for one segment of a team's work. More segments may follow it. */
function isTeamSegmentCardId(messageId: string): boolean {
  return /#seg/.test(messageId);
}

/** Whether the turn already contains the run's final answer. */
function hasCommittedFinalReply(turn: ChatTurn, run: ChatRun): boolean {
  return answerOf(turnIdsOfRun(run), turn.responses).some(
    (response) =>
      !isTeamSegmentCardId(response.id) &&
      !response.memberName &&
      isAnswerComplete([response]) &&
      messageHasVisibleBlocks(response),
  );
}

/** Tolerated difference between the timestamps of a message and its run. */
const SAME_START_MS = 5000;

/** Returns the run to display in a turn. */
export function liveRunForTurn(turn: ChatTurn, run: ChatRun | undefined, isLastTurn: boolean): ChatRun | undefined {
  if (!run) return undefined;
  if (isLastTurn && !turn.user?.id.trim()) return run;
  const isActive = isRunActive(run);
  const isIdle = !isActive && !runWaitsForUser(run);
  if (isIdle && (run.settledRunId || hasCommittedFinalReply(turn, run))) return undefined;
  // The phone can ask while a turn is running. That turn then shows its run until the messages hold its answer.
  if (!isLastTurn || !turn.user) return run.userMessageId === turn.user?.id ? run : undefined;
  const ids = turnIdsOfRun(run);
  if (run.userMessageId === turn.user.id || isSameTurn(ids, turnIdsOf(turn.user))) return run;
  if (ids.runId !== undefined) return undefined;
  // This is a placeholder run, so it cannot be matched by id.
  if (runWaitsForUser(run)) return run;
  if (isActive) return startTogether(turn.user.createdAt, run.startedAt) ? run : undefined;
  return restates(run.output.trim(), turnAnswer(turn).trim()) ? run : undefined;
}

function startTogether(a: number, b: number): boolean {
  return a > 0 && b > 0 && Math.abs(a - b) < SAME_START_MS;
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
