import { isRunActive, type TerminalRunStatus } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';
import type { SendHooks } from './sending.ts';

export const QUEUED_SENDS_MAX = 10;

/** What the composer hands over for one turn. */
export interface ComposerEntry {
  id: string;
  conversationId: string;
  createdAt: number;
  text: string;
}

export interface QueueSlice {
  /** What waits for the running turn of each conversation to end. */
  queuedSends: Record<string, ComposerEntry[]>;
  /** Sends at once when nothing runs; answers false when the queue is full. */
  enqueueQueuedSend(entry: ComposerEntry): boolean;
  /** Stops the running turn for it. */
  sendQueuedEntryNow(conversationId: string, entryId: string): void;
  removeQueuedSend(conversationId: string, entryId: string): void;
  reorderQueuedSends(conversationId: string, entryIds: string[]): void;
  /** Sends past the queue, as for the first turn of a new conversation. */
  dispatchComposerEntry(entry: ComposerEntry, hooks?: SendHooks): Promise<boolean>;
  onRunTerminal(conversationId: string, status: TerminalRunStatus): void;
}

export function createQueueSlice({ get, set, user, deletedIds, saveUnsentTexts, showToast }: StoreContext): QueueSlice {
  /** Entries that the user wants to go out as soon as the turn has stopped. */
  const next = user.own(() => new Map<string, string>());

  const queueOf = (conversationId: string) => get().queuedSends[conversationId] ?? [];

  function setQueue(conversationId: string, entries: ComposerEntry[]): void {
    set(({ queuedSends }) => ({
      queuedSends:
        entries.length > 0 ? { ...queuedSends, [conversationId]: entries } : without(queuedSends, conversationId),
    }));
    saveUnsentTexts();
  }

  /** The entry is out of the queue while it is sent, so that it can't be taken back and sent twice. */
  async function runDispatch(conversationId: string, entry: ComposerEntry | undefined): Promise<void> {
    if (!entry || isRunActive(get().runs[conversationId])) return;
    const { signal } = user;
    const position = queueOf(conversationId).indexOf(entry);
    get().removeQueuedSend(conversationId, entry.id);
    const isSent = await get().dispatchComposerEntry(entry);
    if (isSent || signal.aborted || deletedIds().has(conversationId)) return;
    setQueue(conversationId, queueOf(conversationId).toSpliced(position, 0, entry));
    sendNoted(conversationId);
  }

  function sendNoted(conversationId: string): boolean {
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
      else sendNoted(conversationId);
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
      // A turn that was stopped or failed leaves the rest of the queue to the user.
      if (!sendNoted(conversationId) && status === 'completed') {
        void runDispatch(conversationId, queueOf(conversationId)[0]);
      }
    },
  };
}
