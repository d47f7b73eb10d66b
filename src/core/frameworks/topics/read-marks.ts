import { formatError, isConnectError } from '#core/base';
import type { ChatMessage } from '#shared/chat/chat';
import { type ConversationMode, type TopicScope, modeOf, resolveRemoteTopicConvId } from './scope.ts';

const LATEST_HISTORY_LIMIT = 20;

/** Returns the message with the greatest `seq`. The later one wins a tie. */
function furthestMessage(messages: readonly ChatMessage[]): ChatMessage | undefined {
  const numbered = messages.filter(({ seq }) => Number.isFinite(seq));
  return numbered.length > 0 ? numbered.reduce((best, next) => (next.seq! >= best.seq! ? next : best)) : undefined;
}

interface ReadMark {
  id: string;
  convId: string;
  mode: ConversationMode;
  position: { syncInteractionId: string; seq?: number };
}

/** Tells the user's other devices how far a topic has been read. */
export function createReadMarks(scope: TopicScope) {
  const { signal, log, local, cloud, marks, reports } = scope;
  /** What was read while the cloud couldn't be reached, by topic. */
  const unsent = new Map<string, ReadMark>();

  function setTopicReadSeq(mode: ConversationMode, convId: string, seq: number): void {
    if (mode === 'cloud') cloud.store.setReadSeq(convId, seq);
    else marks.setReadSeq(convId, seq);
  }

  async function readPosition(id: string, mode: ConversationMode, convId: string) {
    const messages =
      mode === 'cloud'
        ? cloud.store.getMessages(id)
        : await local.chat.getHistoryPage(id, { cursor: null, limit: LATEST_HISTORY_LIMIT }).then(
            (page) => page.messages,
            () => [],
          );
    const furthest = furthestMessage(messages);
    const last = messages.findLast((message) => message.syncInteractionId);
    // A turn of this computer has no number until the cloud's history has been read again.
    const latest = last && !Number.isFinite(last.seq) ? last : (furthest ?? last);
    const syncInteractionId = reports.latestInteractionId(id) || latest?.syncInteractionId || '';
    if (mode === 'local') return { syncInteractionId, seq: furthest?.seq ?? marks.getReadSeq(convId) };
    const seqs = [furthest?.seq, cloud.store.getLastSeq(convId)].filter((seq) => typeof seq === 'number');
    return { syncInteractionId, seq: seqs.length > 0 ? Math.max(...seqs) : undefined };
  }

  /** Never rejects. */
  async function markTopicRead(conversationId: string): Promise<{ convId: string; seq?: number } | undefined> {
    const id = conversationId.trim();
    const mode = modeOf(scope, id);
    const convId = resolveRemoteTopicConvId(scope, id, mode);
    if (!convId) return undefined;
    const position = await readPosition(id, mode, convId);
    return signal.aborted ? undefined : send({ id, convId, mode, position });
  }

  async function send(mark: ReadMark): Promise<{ convId: string; seq?: number } | undefined> {
    const { id, convId, mode, position } = mark;
    unsent.delete(convId);
    try {
      // The cloud can't mark a turn that it doesn't know.
      await reports.sendEndedTurns(id);
      signal.throwIfAborted();
      const reply = await reports.topicRead({ convId, ...position, sandboxType: mode });
      if (signal.aborted) return undefined;
      const seq = Number.isFinite(reply.seq) ? reply.seq : position.seq;
      if (seq !== undefined) setTopicReadSeq(mode, convId, seq);
      log.info(
        `[topic-read] 已同步 conv_id=${reply.conv_id} sync_interaction_id=${position.syncInteractionId || '(空)'}` +
          `${seq === undefined ? '' : ` seq=${seq}`} mode=${mode}`,
      );
      return { convId: reply.conv_id, ...(seq !== undefined && { seq }) };
    } catch (error) {
      // Without a position, it would later mark newer turns as read too.
      const hasPosition = position.syncInteractionId !== '' || position.seq !== undefined;
      if (isConnectError(error) && hasPosition) unsent.set(convId, mark);
      return void log.warn(`[topic-read] 失败 conversationId=${id} conv_id=${convId}: ${formatError(error)}`);
    }
  }

  /** Sends what was read while the cloud couldn't be reached. Never rejects. */
  async function pushUnsentReads(): Promise<void> {
    for (const mark of unsent.values()) {
      await send(mark);
      if (signal.aborted || unsent.has(mark.convId)) return;
    }
  }

  return { markTopicRead, setTopicReadSeq, pushUnsentReads };
}
