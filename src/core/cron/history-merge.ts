import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { sortMessagesKeepingRunPairs } from '#shared/chat/message-order';
import { turnIdsOf } from '#shared/chat/turn-identity';

/** The agent may record a prompt shortly before the gateway's push arrives here. */
const CLOCK_TOLERANCE_MS = 10_000;
const NOTICE_TRACES: readonly unknown[] = ['error', 'warning', 'compact'];

interface Turn {
  user: ChatMessage;
  rest: ChatMessage[];
}

/** Completes the agent's history with the recorded runs, so that every run shows its prompt and its answer. */
export function mergeCronTranscriptIntoHistory(history: ChatMessage[], transcript: ChatMessage[]): ChatMessage[] {
  if (transcript.length === 0) return history;
  if (history.length === 0) return sortMessagesKeepingRunPairs(transcript);
  const { leading, turns } = groupTurns(history.map(normalizeCronFileRunId));
  const free = new Set(groupTurns(transcript).turns);
  const storedKeys = new Set(turns.map(runIdOf));

  const merged = turns.flatMap((turn) => {
    const key = runIdOf(turn);
    const recorded =
      [...free].find((each) => key && runIdOf(each) === key) ??
      [...free].find((each) => !storedKeys.has(runIdOf(each)) && isSameQuestion(turn, each));
    // A failed turn stays, and the answer that was recorded for it shows beside it.
    if (!recorded || (turnLooksFailed(turn) && hasAnswer(recorded))) return flatten(turn);
    free.delete(recorded);
    return overlayAnswer(turn, recorded);
  });
  const missing = [...free].filter(({ rest }) => rest.some(messageText));
  return sortMessagesKeepingRunPairs([...leading, ...merged, ...missing.flatMap((turn) => apartFrom(merged, turn))]);
}

function groupTurns(messages: readonly ChatMessage[]): { leading: ChatMessage[]; turns: Turn[] } {
  const leading: ChatMessage[] = [];
  const turns: Turn[] = [];
  for (const message of messages) {
    if (message.role === 'user') turns.push({ user: message, rest: [] });
    else (turns.at(-1)?.rest ?? leading).push(message);
  }
  return { leading, turns };
}

function overlayAnswer(turn: Turn, recorded: Turn): ChatMessage[] {
  const answer = recorded.rest.find(cronVisibleAnswerText) ?? recorded.rest.find(messageText);
  if (!answer || hasAnswer(turn)) return flatten(turn);
  const hasEnded = ({ outcome }: ChatMessage) => outcome === 'error' || outcome === 'aborted';
  // The history already says what went wrong. That of a stopped turn doesn't.
  if (answer.outcome === 'error' && hasFailed(turn)) return flatten(turn);
  const target = turn.rest.findLast((message) => message.role === 'assistant' && !hasEnded(message));
  if (!target) return [...flatten(turn), { ...answer, id: freeId(answer.id, turn.rest) }];
  const isBlank = (block: ChatBlock) => block.type === 'text' && !block.text.trim();
  const blocks = [...target.blocks, ...answer.blocks].filter((block) => !isBlank(block));
  const completed = { ...target, blocks, ...(answer.outcome && { outcome: answer.outcome }) };
  return flatten(turn).map((message) => (message === target ? completed : message));
}

/** The window keeps one message for each id, so a turn that shows beside its failed twin needs ids of its own. */
function apartFrom(shown: readonly ChatMessage[], turn: Turn): ChatMessage[] {
  if (!shown.some(({ id }) => id === turn.user.id)) return flatten(turn);
  return flatten(turn).map((message) => ({ ...message, id: `recorded-${message.id}` }));
}

function freeId(id: string, others: readonly ChatMessage[]): string {
  return others.some((message) => message.id === id) ? `${id}#recorded` : id;
}

/** Files a run's file message under the run id that the transcript uses. */
function normalizeCronFileRunId(message: ChatMessage): ChatMessage {
  const { runId } = turnIdsOf(message);
  const hasFile = message.role === 'assistant' && message.blocks.some(({ type }) => type === 'file');
  if (!hasFile || !runId || message.id.startsWith(runId)) return message;
  const part = message.id.split('#')[1] ?? '';
  return { ...message, id: `${runId}:assistant#file${part}` };
}

/** Every run of a task has the same prompt, so the time must fit too. */
function isSameQuestion({ user }: Turn, recorded: Turn): boolean {
  const prompt = normalizePrompt(user);
  const endedAt = recorded.rest.at(-1)?.createdAt ?? Infinity;
  const isDuringRun = user.createdAt >= recorded.user.createdAt - CLOCK_TOLERANCE_MS && user.createdAt <= endedAt;
  return isDuringRun && prompt !== '' && prompt === normalizePrompt(recorded.user);
}

function cronVisibleAnswerText(message: ChatMessage): string {
  const { role, outcome, blocks } = message;
  if (role !== 'assistant' || outcome === 'error' || outcome === 'aborted') return '';
  const answer = blocks.filter((block) => block.type === 'text' && !NOTICE_TRACES.includes(block.trace));
  const text = messageText({ ...message, blocks: answer });
  return isErrorLikeText(text) ? '' : text;
}

const flatten = ({ user, rest }: Turn) => [user, ...rest];
const runIdOf = ({ user }: Turn) => turnIdsOf(user).runId;
const hasAnswer = ({ rest }: Turn) => rest.some(cronVisibleAnswerText);
const hasFailed = ({ rest }: Turn) => rest.some(({ outcome }) => outcome === 'error');
const turnLooksFailed = (turn: Turn) => !hasAnswer(turn) && hasFailed(turn);
const normalizePrompt = (message: ChatMessage) => messageText(message).replace(/\s+/g, ' ');
const isErrorLikeText = (text: string) => /^\[?(?:error|错误)[\]:：][^\n]*$/i.test(text);

function messageText({ blocks }: ChatMessage): string {
  return blocks.flatMap((block) => (block.type === 'text' && block.text.trim()) || []).join('\n');
}
