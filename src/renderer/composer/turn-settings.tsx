import { Cloud, Folder } from 'lucide-react';
import type { Conversation } from '#shared/chat/chat';
import { DEFAULT_SESSION_PERMISSION } from '#shared/chat/permission';
import { useAppStore } from '../store/index.ts';
import { CLOUD_CHOICE, pickerSelection } from '../store/models.ts';
import { groupOf } from '../store/sidebar-groups.ts';
import { isComposerInCloud } from '../store/uploads.ts';
import { EnvSelect } from './env-select.tsx';
import { LocalChrome } from './local-chrome.tsx';
import { ModelSelect } from './model-select.tsx';
import { PermissionSelect } from './permission-select.tsx';
import { useEnvironmentChoice } from './use-environment-choice.ts';
import { WorkspaceSelector } from './workspace-selector.tsx';
import styles from './turn-settings.module.css';

/** The environment, workspace, permission profile and model that the next turn is sent with. */
export function TurnSettings({ conversationId }: { conversationId: string | undefined }) {
  const listed = useAppStore((state) => state.conversations.find(({ id }) => id === conversationId));
  const staged = useAppStore((state) => state.stagedConversations[conversationId ?? '']);
  const conversation = listed ?? staged;
  const newTaskProfile = useAppStore((state) => state.permissionProfile);
  const models = useAppStore((state) => state.models);
  const model = useAppStore((state) => pickerSelection(state, conversation?.model ?? state.model));
  const setPermissionProfile = useAppStore((state) => state.setPermissionProfile);
  const setModel = useAppStore((state) => state.setModel);
  const refreshModels = useAppStore((state) => state.refreshModels);
  const { environment, switching, changeEnvironment } = useEnvironmentChoice();
  const isInCloud = useAppStore((state) => isComposerInCloud(state, conversationId));
  const isLocal = conversationId ? !isInCloud : environment === '本地';
  const isChosenByCloud = useAppStore((state) => state.hasOwnService) && !isLocal;

  // A new conversation isn't listed until its first turn is accepted.
  const isUnlisted = conversationId !== undefined && !listed;
  const permissionProfile = conversation
    ? (conversation.permissionProfile ?? DEFAULT_SESSION_PERMISSION)
    : newTaskProfile;

  return (
    <div className={styles.settings}>
      {conversationId ? (
        <WorkspaceOfConversation conversation={conversation} isLocal={isLocal} />
      ) : (
        <EnvSelect value={environment} switching={switching} onChange={changeEnvironment} />
      )}
      <LocalChrome show={isLocal} isFixed={conversationId !== undefined}>
        {!conversationId && <WorkspaceSelector />}
        <PermissionSelect
          value={permissionProfile}
          disabled={isUnlisted}
          onChange={(profile) => setPermissionProfile(profile, conversationId)}
        />
      </LocalChrome>
      <span className={styles.gap} />
      <ModelSelect
        value={isChosenByCloud ? CLOUD_CHOICE.model : model}
        models={isChosenByCloud ? CLOUD_CHOICE.models : models}
        disabled={isUnlisted || isChosenByCloud}
        onOpen={() => void refreshModels()}
        onChange={(modelId) => setModel(modelId, conversationId)}
      />
    </div>
  );
}

/** Read-only, because a conversation can't change its environment or workspace. */
function WorkspaceOfConversation({
  conversation,
  isLocal,
}: {
  conversation: Conversation | undefined;
  isLocal: boolean;
}) {
  const workspace = useAppStore(({ workspaces, selectedWorkspaceId }) => {
    const workspaceId = conversation ? conversation.workspaceId : selectedWorkspaceId;
    return workspaces.find(({ id }) => id === workspaceId);
  });
  return (
    <span className={styles.folder} title={isLocal ? workspace?.hostPath : undefined} data-testid="composer-folder">
      {isLocal ? <Folder /> : <Cloud />}
      <span className={styles.folderName}>{isLocal ? groupOf(workspace).label : '云端'}</span>
    </span>
  );
}
