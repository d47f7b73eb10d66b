import type { AppState } from './app-store.ts';
import type { StoreContext } from './context.ts';
import { readModelSelection } from './models.ts';
import { joinOpenTurns } from './open-turns.ts';
import { readCostMap } from './round-costs.ts';
import { readUnsentTexts } from './unsent-texts.ts';

export interface LifecycleSlice {
  /** Loads the signed-in user's data. */
  init(): Promise<void>;
  resetForUserSwitch(): void;
}

export function createLifecycleSlice(context: StoreContext, initialState: () => AppState): LifecycleSlice {
  const { storage, get, set, onAgentStarted } = context;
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

  return {
    async init() {
      set({ ...readUnsentTexts(storage), roundCosts: readCostMap(storage), model: readModelSelection(storage) });
      await Promise.all([readFromAgent(), get().refreshModels(), get().restoreEnvironment()]);
    },
    resetForUserSwitch: () => set(initialState(), true),
  };
}
