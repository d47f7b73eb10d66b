import type { Conversation } from '#shared/chat/chat';
import type { Workspace } from '#shared/files/workspace';

export const DEFAULT_WORKSPACE_GROUP_KEY = 'default-workspace';
export const CRON_GROUP_KEY = 'cron';
const DEFAULT_WORKSPACE_LABEL = '默认工作空间';

export interface SidebarGroup {
  /** A workspace id, or a fixed key for tasks whose folders were created automatically. */
  key: string;
  label: string;
  items: Conversation[];
}

/** Groups tasks by workspace, most recent first. */
export function buildSidebarGroups(conversations: Conversation[], workspaces: Workspace[]): SidebarGroup[] {
  const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
  const groups = new Map<string, SidebarGroup>();
  for (const conversation of conversations.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
    const { key, label } = groupOf(byId.get(conversation.workspaceId ?? ''));
    const group = groups.get(key) ?? { key, label, items: [] };
    groups.set(key, group);
    group.items.push(conversation);
  }
  const latest = ({ items }: SidebarGroup) => items[0]!.updatedAt;
  return [...groups.values()].sort((a, b) => latest(b) - latest(a) || a.label.localeCompare(b.label, 'zh-CN'));
}

export function groupOf(workspace: Workspace | undefined): Pick<SidebarGroup, 'key' | 'label'> {
  if (workspace?.kind === 'cron') return { key: CRON_GROUP_KEY, label: '定时任务' };
  if (!workspace || workspace.kind === 'default') {
    return { key: DEFAULT_WORKSPACE_GROUP_KEY, label: DEFAULT_WORKSPACE_LABEL };
  }
  return { key: workspace.id, label: workspace.name.trim() || DEFAULT_WORKSPACE_LABEL };
}
