import { create, type StoreApi, type UseBoundStore } from 'zustand';
import { SESSION_RUN_OUTCOME_KEY } from '../chat-model/turn-outcomes.ts';
import { ASKED_EXPERTS_KEY, type AskedExpertsSlice } from './asked-experts.ts';
import { type CloudAttachmentsSlice, createCloudAttachmentsSlice } from './cloud-attachments.ts';
import { type ComposerDraftsSlice, createComposerDraftsSlice } from './composer-drafts.ts';
import { type AppStoreDeps, createContext } from './context.ts';
import { CONVERSATION_BINDINGS_KEY } from './conversation-bindings.ts';
import { type ConversationListSlice, createConversationListSlice } from './conversation-list.ts';
import { type ConversationsSlice, createConversationsSlice } from './conversations.ts';
import { createCronChatSlice, type CronChatSlice } from './cron-chat.ts';
import { createEnvironmentSlice, ENVIRONMENT_KEY, type EnvironmentSlice } from './environment.ts';
import { createHistorySlice, type HistorySlice } from './history.ts';
import { createLifecycleSlice, type LifecycleSlice } from './lifecycle.ts';
import { createModelsSlice, MODEL_KEY, type ModelsSlice } from './models.ts';
import { createNewConversationSlice, type NewConversationSlice } from './new-conversation.ts';
import {
  createPermissionProfileSlice,
  type PermissionProfileSlice,
  USUAL_PERMISSION_KEY,
} from './permission-profile.ts';
import { createQuestionsSlice, type QuestionsSlice } from './questions.ts';
import { createQueueSlice, type QueueSlice } from './queue.ts';
import { createRoundCostsSlice, ROUND_COST_STORAGE_KEY, type RoundCostsSlice } from './round-costs.ts';
import type { RunsSlice } from './runs.ts';
import { createSendingSlice, type SendingSlice } from './sending.ts';
import { createStreamSlice, type StreamSlice } from './stream.ts';
import { createTopicSyncSlice, type TopicSyncSlice } from './topic-sync.ts';
import { createUploadsSlice, type UploadsSlice } from './uploads.ts';
import { WORKSPACE_CHOICE_KEY } from './workspace-choice.ts';
import { createWorkspaceFoldersSlice, type WorkspaceFoldersSlice } from './workspace-folders.ts';
import { createWorkspacesSlice, type WorkspacesSlice } from './workspaces.ts';

/** Chat state and actions. Records are keyed by conversation id unless noted otherwise. */
export interface AppState
  extends
    LifecycleSlice,
    ConversationListSlice,
    ConversationsSlice,
    NewConversationSlice,
    HistorySlice,
    TopicSyncSlice,
    EnvironmentSlice,
    CronChatSlice,
    RunsSlice,
    RoundCostsSlice,
    AskedExpertsSlice,
    StreamSlice,
    SendingSlice,
    QueueSlice,
    UploadsSlice,
    CloudAttachmentsSlice,
    QuestionsSlice,
    WorkspacesSlice,
    WorkspaceFoldersSlice,
    ModelsSlice,
    PermissionProfileSlice,
    ComposerDraftsSlice {}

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

export type AppStore = UseBoundStore<StoreApi<AppState>>;

export function createAppStore(deps: AppStoreDeps): AppStore {
  return create<AppState>()((set, get, store) => {
    const context = createContext(deps, { get, set });
    return {
      runs: {},
      askedExperts: {},
      ...createLifecycleSlice(context, () => store.getInitialState()),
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
  });
}
