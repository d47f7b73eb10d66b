import { type CronRunTranscript, mergeCronTranscriptIntoHistory } from '#core/cron';
import type { ChatMessage } from '#shared/chat/chat';

/** Merges the recorded runs into the newest part of a history. `isWhole` says that no older part exists. */
export function withRecordedRuns(
  conversationId: string,
  messages: ChatMessage[],
  runs: readonly CronRunTranscript[],
  isWhole: boolean,
): ChatMessage[] {
  // An older run is on an older page, and a running one is shown from its events.
  const from = isWhole ? 0 : (messages.find(({ role }) => role === 'user') ?? messages[0])?.createdAt;
  const shown = runs.filter(({ finishedAt }) => finishedAt !== undefined && finishedAt >= (from ?? 0));
  return mergeCronTranscriptIntoHistory(
    messages,
    shown.flatMap((run) => buildCronTranscriptMessages(conversationId, run)),
  );
}

function buildCronTranscriptMessages(conversationId: string, run: CronRunTranscript): ChatMessage[] {
  const { runId, userPrompt, assistantText, startedAt, finishedAt = startedAt + 1, failed } = run;
  const question: ChatMessage = {
    id: `${runId}:user`,
    conversationId,
    role: 'user',
    blocks: [{ type: 'text', text: userPrompt }],
    createdAt: startedAt,
  };
  if (!assistantText) return [question];
  return [
    question,
    {
      id: `${runId}:assistant`,
      conversationId,
      role: 'assistant',
      blocks: [{ type: 'text', text: assistantText, ...(failed && { trace: 'error' }) }],
      createdAt: finishedAt,
      ...(failed && { historyError: true }),
    },
  ];
}
