import { create, type StoreApi, type UseBoundStore } from 'zustand';
import { SESSION_RUN_OUTCOME_KEY } from '../chat-model/turn-outcomes.ts';
import { ASKED_EXPERTS_KEY, type AskedExpertsSlice } from './asked-experts.ts';
import { createCloudAttachmentsSlice } from './cloud-attachments.ts';
import { createComposerDraftsSlice } from './composer-drafts.ts';
import { type AppStoreDeps, createContext, type StoreContext } from './context.ts';
import { CONVERSATION_BINDINGS_KEY } from './conversation-bindings.ts';
import { createConversationListSlice } from './conversation-list.ts';
import { createConversationsSlice } from './conversations.ts';
import { createCronChatSlice } from './cron-chat.ts';
import { createEnvironmentSlice, ENVIRONMENT_KEY } from './environment.ts';
import { createHistorySlice } from './history.ts';
import { createLifecycleSlice } from './lifecycle.ts';
import { createModelsSlice, MODEL_KEY } from './models.ts';
import { createNewConversationSlice } from './new-conversation.ts';
import { createPermissionProfileSlice, USUAL_PERMISSION_KEY } from './permission-profile.ts';
import { createQuestionsSlice } from './questions.ts';
import { createQueueSlice } from './queue.ts';
import { createRoundCostsSlice, ROUND_COST_STORAGE_KEY } from './round-costs.ts';
import type { RunsSlice } from './runs.ts';
import { createSendingSlice } from './sending.ts';
import { createStreamSlice } from './stream.ts';
import { createTopicSyncSlice } from './topic-sync.ts';
import { createUploadsSlice } from './uploads.ts';
import { WORKSPACE_CHOICE_KEY } from './workspace-choice.ts';
import { createWorkspaceFoldersSlice } from './workspace-folders.ts';
import { createWorkspacesSlice } from './workspaces.ts';

export const CHAT_STORAGE_KEYS = [
  CONVERSATION_BINDINGS_KEY,
  WORKSPACE_CHOICE_KEY,
  MODEL_KEY,
  ENVIRONMENT_KEY,
  USUAL_PERMISSION_KEY,
  ROUND_COST_STORAGE_KEY,
  SESSION_RUN_OUTCOME_KEY,
  ASKED_EXPERTS_KEY,
];

function createSlices(context: StoreContext, initialState: () => AppState) {
  return {
    ...createLifecycleSlice(context, initialState),
    ...createConversationListSlice(context),
    ...createConversationsSlice(context),
    ...createNewConversationSlice(context),
    ...createHistorySlice(context),
    ...createTopicSyncSlice(context),
    ...createEnvironmentSlice(context),
    ...createCronChatSlice(context),
    ...createRoundCostsSlice(context),
    ...createStreamSlice(context),
    ...createSendingSlice(context),
    ...createQueueSlice(context),
    ...createUploadsSlice(context),
    ...createCloudAttachmentsSlice(context),
    ...createQuestionsSlice(context),
    ...createWorkspacesSlice(context),
    ...createWorkspaceFoldersSlice(context),
    ...createModelsSlice(context),
    ...createPermissionProfileSlice(context),
    ...createComposerDraftsSlice(context),
  };
}

/** Chat state and actions. Records are keyed by conversation id unless noted otherwise. */
export interface AppState extends ReturnType<typeof createSlices>, RunsSlice, AskedExpertsSlice {}

export type AppStore = UseBoundStore<StoreApi<AppState>>;

export function createAppStore(deps: AppStoreDeps): AppStore {
  return create<AppState>()((set, get, store) => {
    const context = createContext(deps, { get, set });
    return {
      runs: {},
      askedExperts: {},
      ...createSlices(context, () => store.getInitialState()),
    };
  });
}
