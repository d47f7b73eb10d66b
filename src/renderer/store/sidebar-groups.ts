import type { Conversation } from '#shared/chat/chat';
import {
  envOfConversation,
  isCloudMainTopicConversation,
  isLikelyPhoneNativeConvId,
  isPelvoSessionId,
  isPhoneTopicTitlePlaceholder,
} from '#shared/chat/conversation-ids';
import type { Workspace } from '#shared/files/workspace';

export const DEFAULT_WORKSPACE_GROUP_KEY = 'default-workspace';
export const CRON_GROUP_KEY = 'cron';
/** The user-facing name of the folders that are created for tasks without a workspace. */
export const DEFAULT_WORKSPACE_LABEL = '默认工作空间';
const CLOUD_GROUP = { key: 'cloud', label: '云电脑', workspace: false };

export interface SidebarGroup {
  /** A workspace id, or a fixed key for tasks whose folders were created automatically. */
  key: string;
  label: string;
  /** False for the cloud's tasks, which have no folder on this computer. */
  workspace: boolean;
  items: Conversation[];
}

/** Groups tasks by workspace, most recent first. The cloud's main topic leads its group. */
export function buildSidebarGroups(conversations: Conversation[], workspaces: Workspace[]): SidebarGroup[] {
  const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
  const groups = new Map<string, SidebarGroup>();
  for (const conversation of conversations.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
    if (isUntitledPhoneTopic(conversation)) continue;
    const place =
      envOfConversation(conversation) === '云端'
        ? CLOUD_GROUP
        : { ...groupOf(byId.get(conversation.workspaceId ?? '')), workspace: true };
    const group = groups.get(place.key) ?? { ...place, items: [] };
    groups.set(place.key, group);
    if (isCloudMainTopicConversation(conversation)) group.items.unshift(conversation);
    else group.items.push(conversation);
  }
  // The first task may be the main topic, whatever its age.
  const latest = ({ items }: SidebarGroup) => Math.max(items[0]!.updatedAt, items[1]?.updatedAt ?? 0);
  return [...groups.values()].sort((a, b) => latest(b) - latest(a) || a.label.localeCompare(b.label, 'zh-CN'));
}

/** Where the conversation runs, as the user knows it. */
export function conversationWorkspaceLabel(conversation: Conversation, workspaces: Workspace[]): string {
  if (envOfConversation(conversation) === '云端') return CLOUD_GROUP.label;
  return groupOf(workspaces.find(({ id }) => id === conversation.workspaceId)).label;
}

export function groupOf(workspace: Workspace | undefined): Pick<SidebarGroup, 'key' | 'label'> {
  if (workspace?.kind === 'cron') return { key: CRON_GROUP_KEY, label: '定时任务' };
  if (!workspace || workspace.kind === 'default') {
    return { key: DEFAULT_WORKSPACE_GROUP_KEY, label: DEFAULT_WORKSPACE_LABEL };
  }
  return { key: workspace.id, label: workspace.name.trim() || DEFAULT_WORKSPACE_LABEL };
}

/** An id is never shown as a title, so such a topic appears once it has a real one. */
export function isUntitledPhoneTopic({ id, title }: Conversation): boolean {
  return (isPelvoSessionId(id) || isLikelyPhoneNativeConvId(id)) && isPhoneTopicTitlePlaceholder(title, id);
}
