import type { InteractionsPage } from '#core/reports';
import type { ChatMessage } from '#shared/chat/chat';
import {
  collectDeletedQueryTextsForTombstone,
  collectDroppedUserTexts,
  type LocalTurnDeletions,
  reconcileMessagesWithRemainingQueries,
} from '#shared/chat/turn-deletion';

/**
 * The agent's history has no sync ids, so a deleted turn of an earlier session is recognised by its question being gone
 * from the cloud. A turn that was never reported looks the same: if more are missing than the cloud has deleted, none is
 * named.
 */
export function findDeletedQuestions(
  history: ChatMessage[],
  cloud: InteractionsPage,
  deletedCount: number,
  syncedAt: number,
): LocalTurnDeletions {
  if (cloud.has_more) return {};
  const remainingQueryTexts = cloud.items.flatMap(({ query }) => query?.content?.trim() || []).reverse();
  const kept = reconcileMessagesWithRemainingQueries(history, remainingQueryTexts, syncedAt);
  const dropped = collectDroppedUserTexts(history, kept);
  if (dropped.length === 0 || dropped.length > deletedCount) return {};
  const deletedQueryTexts = collectDeletedQueryTextsForTombstone(dropped, remainingQueryTexts);
  return { deletedQueryTexts, remainingQueryTexts, remainingSyncedAt: syncedAt };
}
