import type { Conversation } from '#shared/chat';
import type { Workspace } from '#shared/workspace';

export const DEFAULT_WORKSPACE_GROUP_KEY = 'default-workspace';
const DEFAULT_WORKSPACE_LABEL = '默认工作空间';

export interface SidebarGroup {
  /** The id of the workspace, or that of the group for tasks without one of their own. */
  key: string;
  label: string;
  items: Conversation[];
}

/** The tasks by workspace, the latest first. */
export function buildSidebarGroups(conversations: Conversation[], workspaces: Workspace[]): SidebarGroup[] {
  const byId = new Map(workspaces.map((workspace) => [workspace.id, workspace]));
  const groups = new Map<string, SidebarGroup>();
  for (const conversation of conversations.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
    const workspace = ownWorkspace(conversation, byId);
    const key = workspace?.id ?? DEFAULT_WORKSPACE_GROUP_KEY;
    const group = groups.get(key) ?? { key, label: workspace?.name.trim() || DEFAULT_WORKSPACE_LABEL, items: [] };
    groups.set(key, group);
    group.items.push(conversation);
  }
  const latest = ({ items }: SidebarGroup) => items[0]!.updatedAt;
  return [...groups.values()].sort((a, b) => latest(b) - latest(a) || a.label.localeCompare(b.label, 'zh-CN'));
}

function ownWorkspace({ workspaceId = '' }: Conversation, byId: ReadonlyMap<string, Workspace>): Workspace | undefined {
  const workspace = byId.get(workspaceId);
  return workspace?.kind === 'default' ? undefined : workspace;
}
