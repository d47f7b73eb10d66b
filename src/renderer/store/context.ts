import type { StoreApi } from 'zustand';
import type { ZarnApi } from '#shared/bridge/contract';
import type { Conversation } from '#shared/chat/chat';
import type { ChatStreamEvent } from '#shared/chat/events';
import type { TurnOutcomeLedger } from '../chat-model/turn-outcomes.ts';
import type { AppState } from './app-store.ts';
import { type ConversationBinding, ConversationBindings, withBinding } from './conversation-bindings.ts';
import type { CurrentUser } from './current-user.ts';
import type { HealthState } from './health.ts';
import type { PageStorage } from './page-storage.ts';
import { createRunKeeper, type RunKeeper } from './runs.ts';
import type { ToastState } from './toast.ts';
import { createUnsentTextsKeeper } from './unsent-texts.ts';

export interface AppStoreDeps {
  zarn: ZarnApi;
  storage: PageStorage;
  turnOutcomes: TurnOutcomeLedger;
  user: CurrentUser;
  showToast: ToastState['showToast'];
  onAgentStarted: HealthState['onAgentStarted'];
}

export interface StateAccess {
  get: StoreApi<AppState>['getState'];
  set: StoreApi<AppState>['setState'];
}

/** What the slices of the store share besides its state. */
export interface StoreContext extends AppStoreDeps, StateAccess {
  runs: RunKeeper;
  bindings(): ConversationBindings;
  /** Keeps something about a conversation and shows it in its row. */
  bindConversation(conversationId: string, changes: ConversationBinding): void;
  /** New conversations that the list shows only once their first turn has begun. */
  stagedConversations(): Map<string, Conversation>;
  /** Deleted while this window was open; the core may list them a little longer. */
  deletedIds(): Set<string>;
  /** Events of conversations that have to wait: for the answer to a send, or for history to be told first. */
  heldEvents(): Map<string, ChatStreamEvent[]>;
  /** Keeps drafts and queues over a restart; has to be called after each change of them. */
  saveUnsentTexts(): void;
  warn(text: string): void;
}

export function createContext(deps: AppStoreDeps, access: StateAccess): StoreContext {
  const { user } = deps;
  const bindings = user.own(() => new ConversationBindings(deps.storage));
  const shared: Omit<StoreContext, 'runs'> = {
    ...deps,
    ...access,
    bindings,
    bindConversation(conversationId, changes) {
      bindings().bind(conversationId, changes);
      access.set(({ conversations }) => ({
        conversations: conversations.map((row) => (row.id === conversationId ? withBinding(row, changes) : row)),
      }));
    },
    stagedConversations: user.own(() => new Map()),
    deletedIds: user.own(() => new Set()),
    heldEvents: user.own(() => new Map()),
    saveUnsentTexts: createUnsentTextsKeeper(deps.storage, user, access.get),
    warn: (text) => void deps.zarn.log.write('warn', text).catch(() => undefined),
  };
  return { ...shared, runs: createRunKeeper(shared) };
}
