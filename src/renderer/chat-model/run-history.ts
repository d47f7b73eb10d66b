import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import type { ChatStreamEvent } from '#shared/chat/events';
import { isAnswerComplete, isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { normalizeExpertHandoffMessages } from './handoff.ts';
import { answerOf, turnIdsOfRun } from './message-ids.ts';
import { isWarningTraceBlock, messageHasVisibleBlocks, answerText, textFromMessage, WARNING_SIGN } from './messages.ts';
import { applyRunEvent } from './run-events.ts';
import { endedRun, isRunActive, newRun, runWaitsForUser, type ChatRun } from './run.ts';

export const RUN_STREAM_FRESH_MS = 15_000;

/** How much earlier than its run a message may seem to be, because the agent's timestamps differ from the window's. */
export const MESSAGE_CLOCK_SLACK_MS = 2000;

/** Whether the run received an event recently. Uses the absolute difference in case the clock was set back. */
export function isStreamFresh(run: ChatRun, now = Date.now()): boolean {
  return Math.abs(now - (run.lastEventAt ?? run.startedAt)) < RUN_STREAM_FRESH_MS;
}

/**
 * Rebuilds the content of a run that was joined midway from history, which includes everything streamed up to the time
 * it was read.
 */
export function rebuildJoinedRun<R extends ChatRun | undefined>(run: R, messages: readonly ChatMessage[]): R | ChatRun {
  if (!isRunActive(run) || !run.joinedMidway) return run;
  const events = answerOf(turnIdsOfRun(run), messages).flatMap(({ blocks, memberName, createdAt }) =>
    (memberName ? [] : blocks).flatMap((block) => eventsFromBlock(run, block, createdAt)),
  );
  if (events.length === 0) return run;
  const historyLength = events.reduce((sum, event) => sum + (event.type === 'delta' ? event.text.length : 0), 0);
  const empty = newRun({ ...run, timeline: undefined, expertHandoff: undefined, handoffPrevious: undefined });
  const rebuilt = events.reduce((before, event) => applyRunEvent(before, event)!, empty);
  const { thinking, output, tools, files, timeline, todos, genBaseline, expertHandoff, handoffPrevious } = rebuilt;
  const content = { thinking, output, tools, files, timeline, todos, genBaseline, expertHandoff, handoffPrevious };
  return { ...run, ...content, historyLength };
}

function eventsFromBlock({ conversationId }: ChatRun, block: ChatBlock, timestamp: number): ChatStreamEvent[] {
  switch (block.type) {
    case 'text':
      if (block.trace === 'compact') {
        return [{ type: 'compaction', conversationId, mark: { ...block.compactStats, id: '', status: 'completed' } }];
      }
      return block.trace ? [] : [{ type: 'delta', conversationId, text: block.text }];
    case 'thinking':
      return [{ type: 'thinking', conversationId, delta: block.text }];
    case 'file':
      return [{ type: 'file', conversationId, block }];
    case 'tool_use':
    case 'tool_result': {
      const { toolName = '', toolCallId = toolName, isError } = block;
      const call = { type: 'tool' as const, conversationId, toolName, toolCallId, isError, timestamp };
      if (block.type === 'tool_result') {
        const { toolOutput: output, dynamicExpertTeam, expertHandoff } = block;
        return [{ ...call, phase: 'result', output, dynamicExpertTeam, expertHandoff }];
      }
      return [{ ...call, phase: 'start', input: block.toolInput, displayName: block.displayName }];
    }
    default:
      return [];
  }
}

export interface ReconcileOptions {
  /** Whether the stored text replaces the streamed text. */
  backfillOutput?: boolean;
  now?: number;
}

/** Ends a silent run if history contains its answer or error. Otherwise returns the same run. */
export function reconcileRunWithHistory<R extends ChatRun | undefined>(
  run: R,
  messages: readonly ChatMessage[],
  { backfillOutput = true, now = Date.now() }: ReconcileOptions = {},
): R | ChatRun {
  if (!isRunActive(run) || runWaitsForUser(run) || isStreamFresh(run, now)) return run;

  const stored = storedAnswersAfter(run.userMessageId, messages);
  const ids = turnIdsOfRun(run);
  const own = answerOf(ids, stored);
  // The agent writes history incrementally. Without a final record it may still be running a long command.
  if (own.length > 0 && !isAnswerComplete(own)) return run;
  const failure = own.find(({ outcome }) => outcome === 'error');
  if (failure) return failRunFromHistory(run, failure);
  const current = inCurrentPhase(run, stored);
  const parts = answerOf(ids, current);
  const last = parts.at(-1);
  // History may hold both phases of a handoff in one message, whose text must not become the expert's.
  if (!last && own.length > 0) return finalizeRunFromHistory(run, own.at(-1)!, false);
  if (last)
    return finalizeRunFromHistory(run, { ...last, blocks: parts.flatMap(({ blocks }) => blocks) }, backfillOutput);

  // The phone can ask while the run goes on, and its turn may end first, so an answer with another id doesn't count.
  const unnamed = current.findLast(
    (message) =>
      isSameTurn(turnIdsOf(message), ids) === undefined &&
      (!message.outcome || message.outcome === 'aborted') &&
      !message.blocks.every(isWarningTraceBlock) &&
      message.createdAt >= run.startedAt - MESSAGE_CLOCK_SLACK_MS &&
      messageHasVisibleBlocks(message),
  );
  return unnamed ? finalizeRunFromHistory(run, unnamed, backfillOutput) : run;
}

/** After a handoff, only what the expert wrote belongs to the run's own content. */
function inCurrentPhase({ expertHandoff, handoffPrevious }: ChatRun, answers: ChatMessage[]): ChatMessage[] {
  if (!expertHandoff) return answers;
  return normalizeExpertHandoffMessages(answers, handoffPrevious && [handoffPrevious]).filter(
    (message) => message.handoffPhase === 'after' && message.expertHandoff?.planId === expertHandoff.planId,
  );
}

function storedAnswersAfter(userMessageId: string, messages: readonly ChatMessage[]): ChatMessage[] {
  const asked = messages.findLastIndex((message) => message.id === userMessageId);
  return messages.slice(asked + 1).filter((message) => message.role === 'assistant' && !message.transient);
}

function finalizeRunFromHistory(run: ChatRun, message: ChatMessage, backfill: boolean): ChatRun {
  const wasStopped = run.status === 'stopping' || message.outcome === 'aborted';
  return endedRun(
    {
      ...run,
      output: (backfill && answerText(message)) || run.output,
      endedAt: run.endedAt ?? message.createdAt,
      ...(wasStopped && { userStopped: true }),
    },
    wasStopped ? 'aborted' : 'completed',
  );
}

function failRunFromHistory(run: ChatRun, message: ChatMessage): ChatRun {
  const text = textFromMessage(message);
  const error = text.startsWith(WARNING_SIGN) ? text.slice(WARNING_SIGN.length).trimStart() : text;
  return endedRun(
    {
      ...run,
      endedAt: run.endedAt ?? message.createdAt,
      error: error || '模型调用失败',
      ...(message.riskRejected && { riskRejected: true }),
    },
    run.status === 'stopping' ? 'aborted' : 'error',
  );
}
