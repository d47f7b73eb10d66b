import { create, type StoreApi, type UseBoundStore } from 'zustand';
import { type ComposerDraftsSlice, createComposerDraftsSlice } from './composer-drafts.ts';
import { type AppStoreDeps, createContext } from './context.ts';
import { type ConversationListSlice, createConversationListSlice } from './conversation-list.ts';
import { type ConversationsSlice, createConversationsSlice } from './conversations.ts';
import { createHistorySlice, type HistorySlice } from './history.ts';
import { createModelsSlice, type ModelsSlice } from './models.ts';
import { createNewConversationSlice, type NewConversationSlice } from './new-conversation.ts';
import { createPermissionProfileSlice, type PermissionProfileSlice } from './permission-profile.ts';
import { createQuestionsSlice, type QuestionsSlice } from './questions.ts';
import { createQueueSlice, type QueueSlice } from './queue.ts';
import { createRoundCostsSlice, type RoundCostsSlice } from './round-costs.ts';
import type { RunsSlice } from './runs.ts';
import { createSendingSlice, type SendingSlice } from './sending.ts';
import { createStreamSlice, type StreamSlice } from './stream.ts';
import { createToastSlice, type ToastSlice } from './toast.ts';
import { createUserSessionSlice, type UserSessionSlice } from './user-session.ts';
import { createWorkspaceFoldersSlice, type WorkspaceFoldersSlice } from './workspace-folders.ts';
import { createWorkspacesSlice, type WorkspacesSlice } from './workspaces.ts';

/** What the window shows and what the user can do with it. Records are by conversation unless they say otherwise. */
export interface AppState
  extends
    UserSessionSlice,
    ConversationListSlice,
    ConversationsSlice,
    NewConversationSlice,
    HistorySlice,
    RunsSlice,
    RoundCostsSlice,
    StreamSlice,
    SendingSlice,
    QueueSlice,
    QuestionsSlice,
    WorkspacesSlice,
    WorkspaceFoldersSlice,
    ModelsSlice,
    PermissionProfileSlice,
    ComposerDraftsSlice,
    ToastSlice {}

export type AppStore = UseBoundStore<StoreApi<AppState>>;

export function createAppStore(deps: AppStoreDeps): AppStore {
  return create<AppState>()((set, get, store) => {
    const context = createContext(deps, { get, set });
    return {
      runs: {},
      ...createUserSessionSlice(context, () => store.getInitialState()),
      ...createConversationListSlice(context),
      ...createConversationsSlice(context),
      ...createNewConversationSlice(context),
      ...createHistorySlice(context),
      ...createRoundCostsSlice(context),
      ...createStreamSlice(context),
      ...createSendingSlice(context),
      ...createQueueSlice(context),
      ...createQuestionsSlice(context),
      ...createWorkspacesSlice(context),
      ...createWorkspaceFoldersSlice(context),
      ...createModelsSlice(context),
      ...createPermissionProfileSlice(context),
      ...createComposerDraftsSlice(context),
      ...createToastSlice(context),
    };
  });
}
