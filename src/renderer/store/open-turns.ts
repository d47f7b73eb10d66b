import type { ChatMessage, OpenTurn } from '#shared/chat/chat';
import { restoreVisibleUserBlocks } from '#shared/chat/user-context';
import { errorMessage } from '#shared/lib/errors';
import { userMessageIdForRunId } from '../chat-model/message-ids.ts';
import { textFromMessage } from '../chat-model/messages.ts';
import { isRunActive, newRun, STATUS_OF_OPEN_TURN } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';

/** Attaches to turns that started before this window opened, for example before a reload. */
export async function joinOpenTurns(context: StoreContext): Promise<void> {
  const { zarn, user, warn } = context;
  const { signal } = user;
  try {
    const turns = await zarn.chat.listOpenTurns();
    if (signal.aborted) return;
    for (const turn of turns) join(context, turn);
  } catch (error) {
    warn(`进行中的任务读取失败：${errorMessage(error)}`);
  }
}

function join(
  { get, set, runs }: StoreContext,
  { conversationId, runId, state, startedAt, text, isAskedHere }: OpenTurn,
): void {
  const run = get().runs[conversationId];
  // A listed card doesn't name its turn, so it may have opened a run that nothing can be matched to.
  const isNameless = isRunActive(run) && run.joinedMidway && !run.runId;
  // An event may have opened the turn's run before this, but says nothing about its beginning.
  const opened = run?.joinedMidway && run.runId === runId ? run : undefined;
  if (run && !isNameless && !opened) return;
  const question: ChatMessage = {
    id: userMessageIdForRunId(runId),
    conversationId,
    role: 'user',
    blocks: restoreVisibleUserBlocks([{ type: 'text', text }]),
    createdAt: startedAt,
  };
  // The agent may not have stored it yet.
  set(({ messages }) => {
    const shown = messages[conversationId] ?? [];
    if (shown.some(({ id }) => id === question.id)) return {};
    return { messages: { ...messages, [conversationId]: [...shown, question] } };
  });
  const beginning = { userText: textFromMessage(question), isAskedHere, startedAt, status: STATUS_OF_OPEN_TURN[state] };
  const started = { conversationId, runId, userMessageId: question.id, joinedMidway: true } as const;
  runs.change(conversationId, opened ? { ...opened, ...beginning } : newRun({ ...started, ...beginning }));
}
