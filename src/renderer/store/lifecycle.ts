import { joinDrafts } from '../chat-model/composer-draft.ts';
import type { AppState } from './app-store.ts';
import type { StoreContext } from './context.ts';
import { readModelSelection } from './models.ts';
import { joinOpenTurns } from './open-turns.ts';
import { readCostMap } from './round-costs.ts';

export interface LifecycleSlice {
  /** Loads the signed-in user's data. */
  init(): Promise<void>;
  resetForUserSwitch(): void;
}

export function createLifecycleSlice(context: StoreContext, initialState: () => AppState): LifecycleSlice {
  const { zarn, storage, user, get, set, unsentTexts, saveUnsentTexts, onAgentStarted } = context;
  // Requests made before the agent was running may have failed.
  onAgentStarted(() => void readFromAgent());

  async function readFromAgent(): Promise<void> {
    await joinOpenTurns(context);
    const { activeConversationId, refreshConversations, refreshQuestions, refreshConversationMessages } = get();
    await Promise.all([
      refreshConversations(),
      refreshQuestions(),
      activeConversationId && refreshConversationMessages(activeConversationId),
    ]);
  }

  async function readUnsentTexts(): Promise<void> {
    const { signal } = user;
    const stored = await unsentTexts.load();
    const hasSending = Object.keys(stored.sendingEntries).length > 0;
    const openTurns = hasSending ? await zarn.chat.listOpenTurns().catch(() => []) : [];
    if (signal.aborted) return;
    const queued = { ...stored.queuedSends };
    const stillSending = { ...stored.sendingEntries };
    for (const [id, entry] of Object.entries(stored.sendingEntries)) {
      if (openTurns.some(({ conversationId }) => conversationId === id)) continue;
      // The application ended before the agent had the question, so the user decides about it.
      queued[id] = [entry, ...(queued[id] ?? [])];
      delete stillSending[id];
    }
    set(({ composerDrafts, queuedSends, sendingEntries }) => {
      const drafts = { ...stored.composerDrafts };
      // The user may have begun to type.
      for (const [key, typed] of Object.entries(composerDrafts)) {
        drafts[key] = drafts[key] ? joinDrafts(drafts[key], typed) : typed;
      }
      return {
        composerDrafts: drafts,
        queuedSends: { ...queued, ...queuedSends },
        sendingEntries: { ...stillSending, ...sendingEntries },
      };
    });
    if (hasSending) saveUnsentTexts();
  }

  return {
    async init() {
      set({ roundCosts: readCostMap(storage), model: readModelSelection(storage) });
      await readUnsentTexts();
      await Promise.all([readFromAgent(), get().refreshModels(), get().restoreEnvironment()]);
    },
    resetForUserSwitch: () => set(initialState(), true),
  };
}
