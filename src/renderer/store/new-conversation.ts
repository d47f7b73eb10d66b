import { DEFAULT_SESSION_PERMISSION } from '#shared/chat/permission';
import type { Workspace } from '#shared/files/workspace';
import type { StoreContext } from './context.ts';
import { TITLE_LENGTH } from './conversations.ts';
import { isUserSelectableWorkspace } from './workspace-choice.ts';

export interface NewConversationSlice {
  /** Resolves to the id of the new conversation, which is listed once its first turn starts. */
  newConversation(firstMessage: string): Promise<string>;
}

export function createNewConversationSlice(context: StoreContext): NewConversationSlice {
  const { zarn, get, set, user, bindings, stagedConversations } = context;

  /** Returns the selected workspace, or creates a folder for this task. */
  async function provideWorkspace(): Promise<Workspace> {
    if (!get().workspacesLoaded) await get().refreshWorkspaces();
    const { workspaces, selectedWorkspaceId } = get();
    const selected = workspaces.find(({ id }) => id === selectedWorkspaceId);
    return selected && isUserSelectableWorkspace(selected) ? selected : zarn.workspaces.createDefault();
  }

  return {
    async newConversation(firstMessage) {
      const { signal } = user;
      get().clearActiveConversation();
      const workspace = await provideWorkspace();
      const title = [...firstMessage.trim().replace(/\s+/g, ' ')].slice(0, TITLE_LENGTH).join('');
      try {
        const created = await zarn.chat.createConversation(title, workspace.id, 'devu');
        signal.throwIfAborted();
        const { permissionProfile, model, workspaces } = get();
        const binding = { workspaceId: workspace.id, permissionProfile, model };
        bindings().bind(created.id, binding);
        stagedConversations().set(created.id, { ...created, ...binding });
        if (!workspaces.some(({ id }) => id === workspace.id)) set({ workspaces: [...workspaces, workspace] });
        return created.id;
      } catch (error) {
        removeOwnFolder(context, workspace);
        throw error;
      }
    },
  };
}

/** Adds a staged conversation to the list once its first turn has started. */
export function publishConversation({ set, stagedConversations }: StoreContext, conversationId: string): void {
  const created = stagedConversations().get(conversationId);
  if (!created) return;
  stagedConversations().delete(conversationId);
  set(({ conversations }) => ({
    // A refresh during creation may have added it already.
    conversations: [created, ...conversations.filter(({ id }) => id !== conversationId)],
    permissionProfile: DEFAULT_SESSION_PERMISSION,
  }));
}

/** Deletes a staged conversation, locally and in the core, after its first turn was rejected. */
export function discardConversation(context: StoreContext, conversationId: string): void {
  const { zarn, get, bindings } = context;
  const { workspaceId } = bindings().of(conversationId);
  get().applyDeletedConversationLocal(conversationId);
  zarn.chat.deleteConversation(conversationId, workspaceId).catch(() => undefined);
  removeOwnFolder(
    context,
    get().workspaces.find(({ id }) => id === workspaceId),
  );
}

/** Otherwise every failed attempt would leave an empty folder behind. */
function removeOwnFolder({ zarn }: StoreContext, workspace: Workspace | undefined): void {
  if (workspace?.kind === 'default') zarn.workspaces.remove(workspace.id).catch(() => undefined);
}
