import type { Conversation } from '#shared/chat/chat';
import { isPermissionProfile, type PermissionProfile } from '#shared/chat/permission';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

export const CONVERSATION_BINDINGS_KEY = 'zarn.conversations';

/** Conversation data that is stored only in the renderer. */
export interface ConversationBinding {
  workspaceId?: string;
  permissionProfile?: PermissionProfile;
  model?: string;
  /** When the user last sent something. */
  activeAt?: number;
  unread?: boolean;
  failed?: boolean;
}

const EMPTY_BINDING: ConversationBinding = {};

export class ConversationBindings {
  readonly #storage: PageStorage;
  readonly #bindings: Map<string, ConversationBinding>;

  constructor(storage: PageStorage) {
    this.#storage = storage;
    const stored = Object.entries(readStored(storage, CONVERSATION_BINDINGS_KEY) ?? {});
    this.#bindings = new Map(stored.map(([id, binding]) => [id, parseBinding(binding)]));
  }

  of(conversationId: string): ConversationBinding {
    return this.#bindings.get(conversationId) ?? EMPTY_BINDING;
  }

  bind(conversationId: string, changes: ConversationBinding): void {
    this.#bindings.set(conversationId, { ...this.of(conversationId), ...changes });
    this.#save();
  }

  unbind(conversationId: string): void {
    if (this.#bindings.delete(conversationId)) this.#save();
  }

  #save(): void {
    writeStored(this.#storage, CONVERSATION_BINDINGS_KEY, Object.fromEntries(this.#bindings));
  }
}

function parseBinding(stored: unknown): ConversationBinding {
  const { workspaceId, permissionProfile, model, activeAt, unread, failed } = (stored ?? {}) as Record<string, unknown>;
  return {
    ...(typeof workspaceId === 'string' && { workspaceId }),
    ...(isPermissionProfile(permissionProfile) && { permissionProfile }),
    ...(typeof model === 'string' && { model }),
    ...(typeof activeAt === 'number' && { activeAt }),
    ...(unread === true && { unread }),
    ...(failed === true && { failed }),
  };
}

/** Merges the binding into a conversation row for display. */
export function withBinding(row: Conversation, { activeAt = 0, ...shown }: ConversationBinding): Conversation {
  return { ...row, ...shown, updatedAt: Math.max(row.updatedAt, activeAt) };
}
