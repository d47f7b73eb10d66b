import type { AppState } from './app-store.ts';
import { readAskedExperts } from './asked-experts.ts';
import type { StoreContext } from './context.ts';
import { readModelSelection } from './models.ts';
import { joinOpenTurns } from './open-turns.ts';
import { readUsualPermission } from './permission-profile.ts';
import { readCostMap } from './round-costs.ts';
import { joinTexts, RETRY_MS } from './unsent-texts.ts';
import { readWorkspaceChoice } from './workspace-choice.ts';

export interface LifecycleSlice {
  /** Whether drafts or queued messages would be lost if the application quit now, such as on a full disk. */
  lacksSavedTexts: boolean;
  /** Loads the signed-in user's data. */
  init(): Promise<void>;
  resetForUserSwitch(): void;
}

export function createLifecycleSlice(context: StoreContext, initialState: () => AppState): LifecycleSlice {
  const { zarn, storage, user, get, set, unsentTexts, onAgentStarted } = context;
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
    if (!stored) return void setTimeout(() => !signal.aborted && void readUnsentTexts(), RETRY_MS);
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
    // The user may have begun to type.
    set((typed) => joinTexts({ ...stored, queuedSends: queued, sendingEntries: stillSending }, typed));
    unsentTexts.startSaving();
  }

  return {
    lacksSavedTexts: false,
    async init() {
      const usualPermissionProfile = readUsualPermission(storage);
      set({
        usualPermissionProfile,
        permissionProfile: usualPermissionProfile,
        roundCosts: readCostMap(storage),
        askedExperts: readAskedExperts(storage),
        model: readModelSelection(storage),
        ...readWorkspaceChoice(storage),
      });
      await readUnsentTexts();
      const { refreshModels, restoreEnvironment, showTaskNotices } = get();
      await Promise.all([readFromAgent(), refreshModels(), restoreEnvironment(), showTaskNotices()]);
    },
    resetForUserSwitch: () => set(initialState(), true),
  };
}
