import { type CronRunTranscript, mergeCronTranscriptIntoHistory } from '#core/cron';
import type { ChatMessage } from '#shared/chat/chat';

/**
 * Merges the recorded runs into a part of the history. `isWhole` says that no older part exists, and `until` is when the
 * next newer part begins.
 */
export function withRecordedRuns(
  conversationId: string,
  messages: ChatMessage[],
  runs: readonly CronRunTranscript[],
  { isWhole, until = Infinity }: { isWhole: boolean; until?: number },
): ChatMessage[] {
  // Any other run is on another page, and a running one is shown from its events.
  const from = isWhole ? 0 : ((messages.find(({ role }) => role === 'user') ?? messages[0])?.createdAt ?? 0);
  const shown = runs.filter(({ finishedAt }) => finishedAt !== undefined && finishedAt >= from && finishedAt < until);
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
      ...(failed && { outcome: 'error' }),
    },
  ];
}
