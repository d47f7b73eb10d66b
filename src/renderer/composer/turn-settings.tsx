import { Cloud, Folder } from 'lucide-react';
import type { Conversation } from '#shared/chat/chat';
import { envOfConversation } from '#shared/chat/conversation-ids';
import { DEFAULT_SESSION_PERMISSION } from '#shared/chat/permission';
import { useAppStore } from '../store/index.ts';
import { pickerSelection } from '../store/models.ts';
import { conversationWorkspaceLabel, groupOf } from '../store/sidebar-groups.ts';
import { ModelSelect } from './model-select.tsx';
import { PermissionSelect } from './permission-select.tsx';
import { WorkspaceSelector } from './workspace-selector.tsx';
import styles from './turn-settings.module.css';

/** The workspace, permission profile and model that the next turn is sent with. */
export function TurnSettings({ conversationId }: { conversationId: string | undefined }) {
  const conversation = useAppStore((state) => state.conversations.find(({ id }) => id === conversationId));
  const newTaskProfile = useAppStore((state) => state.permissionProfile);
  const models = useAppStore((state) => state.models);
  const model = useAppStore((state) => pickerSelection(state, conversation?.model ?? state.model));
  const setPermissionProfile = useAppStore((state) => state.setPermissionProfile);
  const setModel = useAppStore((state) => state.setModel);
  const refreshModels = useAppStore((state) => state.refreshModels);

  // A new conversation isn't listed until its first turn is accepted. Until then it uses the new-task settings.
  const isUnlisted = conversationId !== undefined && !conversation;
  const permissionProfile = conversation
    ? (conversation.permissionProfile ?? DEFAULT_SESSION_PERMISSION)
    : newTaskProfile;

  return (
    <div className={styles.settings}>
      {conversationId ? <WorkspaceOfConversation conversation={conversation} /> : <WorkspaceSelector />}
      <PermissionSelect
        value={permissionProfile}
        disabled={isUnlisted}
        onChange={(profile) => setPermissionProfile(profile, conversationId)}
      />
      <span className={styles.gap} />
      <ModelSelect
        value={model}
        models={models}
        disabled={isUnlisted}
        onOpen={() => void refreshModels()}
        onChange={(modelId) => setModel(modelId, conversationId)}
      />
    </div>
  );
}

/** Read-only, because a conversation can't change its workspace. */
function WorkspaceOfConversation({ conversation }: { conversation: Conversation | undefined }) {
  const workspace = useAppStore(({ workspaces, selectedWorkspaceId }) => {
    const workspaceId = conversation ? conversation.workspaceId : selectedWorkspaceId;
    return workspaces.find(({ id }) => id === workspaceId);
  });
  const label = useAppStore(({ workspaces }) => conversation && conversationWorkspaceLabel(conversation, workspaces));
  return (
    <span className={styles.folder} title={workspace?.hostPath} data-testid="composer-folder">
      {conversation && envOfConversation(conversation) === '云端' ? <Cloud /> : <Folder />}
      <span className={styles.folderName}>{label ?? groupOf(workspace).label}</span>
    </span>
  );
}
