import { type SyncInteractionRow, extractDisplayStreamingSlice } from '#core/reports';
import type { ChatMessage, Conversation } from '#shared/chat/chat';
import { restoreVisibleUserText } from '#shared/chat/user-context';
import { INTERACTION_STATUS } from '#shared/mirror/ids';
import { parseInteractionTs } from '../cloud/store/interaction-time.ts';
import type { TopicScope } from './scope.ts';

const visibleText = (text: string | undefined) => restoreVisibleUserText(text ?? '').trim();

/** Shows a turn that another device added to the topic of a local conversation. */
export function emitLocalSyncTopicInteraction(
  { log, emit }: Pick<TopicScope, 'log' | 'emit'>,
  { id: conversationId }: Pick<Conversation, 'id'>,
  interaction: SyncInteractionRow,
  syncInteractionId: string,
): void {
  const question = visibleText(interaction.query?.content);
  if (!question) return;
  const { status, seq, finish_time: endedAt = 0 } = interaction;
  const slice = extractDisplayStreamingSlice(interaction);
  const answer = visibleText(interaction.response?.content) || visibleText(slice?.streamingText);
  const hasEnded =
    status !== undefined && status !== INTERACTION_STATUS.normal && status !== INTERACTION_STATUS.running;
  const isReady = !slice || slice.isFinal || hasEnded;
  const createdAt = parseInteractionTs(syncInteractionId) ?? Date.now();

  const show = (role: ChatMessage['role'], text: string, fields: Partial<ChatMessage> = {}) =>
    emit({
      type: 'message',
      conversationId,
      message: {
        id: `${syncInteractionId}:${role}`,
        conversationId,
        role,
        blocks: [{ type: 'text', text }],
        createdAt,
        syncInteractionId,
        ...(Number.isFinite(seq) && { seq }),
        ...fields,
      },
    });

  show('user', question);
  if (answer && isReady) {
    show('assistant', answer, {
      createdAt: Math.max(createdAt + 1, endedAt),
      ...(status === INTERACTION_STATUS.failed && { outcome: 'error' }),
      ...(status === INTERACTION_STATUS.aborted && { outcome: 'aborted' }),
    });
  }
  log.info(
    `[sync-topic-update] 本地任务补展示 interaction conversationId=${conversationId} ` +
      `sync_interaction_id=${syncInteractionId} answer=${answer ? (isReady ? 'yes' : 'wait-final') : 'no'}`,
  );
}

export function firstUserTextFromChatMessages(messages: readonly ChatMessage[]): string {
  for (const { role, blocks } of messages) {
    if (role !== 'user') continue;
    const text = visibleText(blocks.map((block) => (block.type === 'text' ? block.text : '')).join(''));
    if (text) return text;
  }
  return '';
}
