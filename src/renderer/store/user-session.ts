import type { RuntimeHealth } from '#shared/agent/runtime';
import type { AppState } from './app-store.ts';
import type { StoreContext } from './context.ts';
import { joinOpenTurns } from './open-turns.ts';
import { readCostMap } from './round-costs.ts';
import { readUnsentTexts } from './unsent-texts.ts';

export interface UserSessionSlice {
  /** How far the agent is; nothing until the core has told it. */
  health?: RuntimeHealth;
  /** Loads what the signed-in user has. */
  init(): Promise<void>;
  /** Forgets the user whom the window showed. */
  resetForUserSwitch(): void;
}

export function createUserSessionSlice(context: StoreContext, initialState: () => AppState): UserSessionSlice {
  const { zarn, storage, get, set, user } = context;
  zarn.rezuvevoviz.onHealthChanged((health) => {
    const isNowRunning = health.phase === 'running' && get().health?.phase !== 'running';
    set({ health });
    // What was asked of the agent before may have failed.
    if (isNowRunning) void readFromAgent();
  });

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
      set({ ...readUnsentTexts(storage), roundCosts: readCostMap(storage) });
      const readHealth = zarn.rezuvevoviz.health().then(
        (health) => set({ health }),
        () => undefined,
      );
      await Promise.all([readHealth, readFromAgent(), get().refreshModels()]);
    },
    resetForUserSwitch() {
      const { health, toast } = get();
      user.leave();
      set({ ...initialState(), health, toast }, true);
    },
  };
}
