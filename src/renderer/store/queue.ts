import { isRunActive, type TerminalRunStatus } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';
import type { SendHooks } from './sending.ts';

export const QUEUED_SENDS_MAX = 10;

/** A message submitted from the composer. */
export interface ComposerEntry {
  id: string;
  conversationId: string;
  createdAt: number;
  text: string;
}

export interface QueueSlice {
  /** Entries waiting for the conversation's running turn to end. */
  queuedSends: Record<string, ComposerEntry[]>;
  /** Starts sending immediately if no turn is running. Returns false if the queue is full. */
  enqueueQueuedSend(entry: ComposerEntry): boolean;
  /** Stops the running turn, then sends this entry. */
  sendQueuedEntryNow(conversationId: string, entryId: string): void;
  removeQueuedSend(conversationId: string, entryId: string): void;
  reorderQueuedSends(conversationId: string, entryIds: string[]): void;
  /** Bypasses the queue, for example for the first turn of a new conversation. */
  dispatchComposerEntry(entry: ComposerEntry, hooks?: SendHooks): Promise<boolean>;
  onRunTerminal(conversationId: string, status: TerminalRunStatus): void;
}

export function createQueueSlice({ get, set, user, deletedIds, saveUnsentTexts, showToast }: StoreContext): QueueSlice {
  /** The id of the entry to send as soon as the conversation's turn has stopped. */
  const next = user.own(() => new Map<string, string>());

  const queueOf = (conversationId: string) => get().queuedSends[conversationId] ?? [];

  function setQueue(conversationId: string, entries: ComposerEntry[]): void {
    set(({ queuedSends }) => ({
      queuedSends:
        entries.length > 0 ? { ...queuedSends, [conversationId]: entries } : without(queuedSends, conversationId),
    }));
    saveUnsentTexts();
  }

  /** Removes the entry from the queue while sending, so that it cannot be withdrawn and sent twice. */
  async function runDispatch(conversationId: string, entry: ComposerEntry | undefined): Promise<void> {
    if (!entry || isRunActive(get().runs[conversationId])) return;
    const { signal } = user;
    const position = queueOf(conversationId).indexOf(entry);
    get().removeQueuedSend(conversationId, entry.id);
    const isSent = await get().dispatchComposerEntry(entry);
    if (isSent || signal.aborted || deletedIds().has(conversationId)) return;
    setQueue(conversationId, queueOf(conversationId).toSpliced(position, 0, entry));
    sendPrioritized(conversationId);
  }

  function sendPrioritized(conversationId: string): boolean {
    const entry = queueOf(conversationId).find(({ id }) => id === next().get(conversationId));
    next().delete(conversationId);
    void runDispatch(conversationId, entry);
    return entry !== undefined;
  }

  return {
    queuedSends: {},
    enqueueQueuedSend(entry) {
      const { conversationId } = entry;
      const queue = queueOf(conversationId);
      if (queue.length >= QUEUED_SENDS_MAX) {
        showToast(`排队已满（最多 ${QUEUED_SENDS_MAX} 条），请等待本轮结束后再发送`, 3000);
        return false;
      }
      setQueue(conversationId, [...queue, entry]);
      void runDispatch(conversationId, queueOf(conversationId)[0]);
      return true;
    },
    sendQueuedEntryNow(conversationId, entryId) {
      const run = get().runs[conversationId];
      if (run?.status === 'stopping') return;
      next().set(conversationId, entryId);
      if (isRunActive(run)) void get().abortConversation(conversationId);
      else sendPrioritized(conversationId);
    },
    removeQueuedSend(conversationId, entryId) {
      const queue = queueOf(conversationId);
      const kept = queue.filter(({ id }) => id !== entryId);
      if (kept.length < queue.length) setQueue(conversationId, kept);
    },
    reorderQueuedSends(conversationId, entryIds) {
      const queue = queueOf(conversationId);
      const named = entryIds.flatMap((id) => queue.find((entry) => entry.id === id) ?? []);
      if (named.length > 0) setQueue(conversationId, [...new Set([...named, ...queue])]);
    },
    dispatchComposerEntry: (entry, hooks) => get().sendMessage(entry.text, {}, hooks, entry.conversationId),
    onRunTerminal(conversationId, status) {
      // After a stopped or failed turn the queue waits for the user.
      if (!sendPrioritized(conversationId) && status === 'completed') {
        void runDispatch(conversationId, queueOf(conversationId)[0]);
      }
    },
  };
}
