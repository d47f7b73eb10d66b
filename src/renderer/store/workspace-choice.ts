import type { FolderOwner } from '#shared/bridge/files';
import type { Conversation } from '#shared/chat/chat';
import type { Workspace } from '#shared/files/workspace';
import {
  normalizeWorkspaceName,
  sameWorkspaceName,
  toWorkspaceName,
  WORKSPACE_NAME_LENGTH,
} from '#shared/files/workspace-names';
import { fieldsOf, stringOf } from '#shared/lib/fields';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

export const WORKSPACE_CHOICE_KEY = 'zarn.workspace-choice';

const RECENT_WORKSPACES = 20;

export interface WorkspaceChoice {
  /** The workspace of the next new task. If unset, the task gets its own folder. */
  selectedWorkspaceId?: string;
  /** Its name, to be shown until the list has been read. */
  selectedWorkspaceName?: string;
  /** Most recent first. */
  recentWorkspaceIds: string[];
}

/** Returns the folder that a task works in. A new one has no id yet, and gets the chosen workspace. */
export function folderOwnerOf(
  { conversations, selectedWorkspaceId }: { conversations: readonly Conversation[]; selectedWorkspaceId?: string },
  conversationId: string | undefined,
): FolderOwner {
  const conversation = conversations.find(({ id }) => id === conversationId);
  return { conversationId, workspaceId: conversationId ? conversation?.workspaceId : selectedWorkspaceId };
}

export function readWorkspaceChoice(storage: PageStorage): WorkspaceChoice {
  const stored = fieldsOf(readStored(storage, WORKSPACE_CHOICE_KEY));
  const { selectedWorkspaceId, selectedWorkspaceName, recentWorkspaceIds: recent } = stored;
  return {
    selectedWorkspaceId: stringOf(selectedWorkspaceId),
    selectedWorkspaceName: stringOf(selectedWorkspaceName),
    recentWorkspaceIds: Array.isArray(recent) ? recent.filter((id) => typeof id === 'string') : [],
  };
}

export function writeWorkspaceChoice(storage: PageStorage, choice: WorkspaceChoice): void {
  const recentWorkspaceIds = choice.recentWorkspaceIds.slice(0, RECENT_WORKSPACES);
  writeStored(storage, WORKSPACE_CHOICE_KEY, { ...choice, recentWorkspaceIds });
}

/** Folders created automatically for a single task cannot be selected. */
export function isUserSelectableWorkspace({ kind }: Workspace): boolean {
  return kind !== 'default' && kind !== 'cron';
}

/** Returns the names of the projects by id. Other workspaces have names such as "默认工作空间", which tell nothing. */
export function projectNames(workspaces: readonly Workspace[]): ReadonlyMap<string | undefined, string> {
  return new Map(workspaces.filter(isUserSelectableWorkspace).map(({ id, name }) => [id, name]));
}

/** The most recently used workspace that can be selected. */
export function preferredWorkspace(state: WorkspaceChoice & { workspaces: Workspace[] }): Workspace | undefined {
  return sortWorkspaces(state.workspaces.filter(isUserSelectableWorkspace), state.recentWorkspaceIds)[0];
}

/** Sorts by most recent use, then by name. */
export function sortWorkspaces(workspaces: readonly Workspace[], recentIds: readonly string[]): Workspace[] {
  const places = new Map(recentIds.map((id, index) => [id, index]));
  const place = ({ id }: Workspace) => places.get(id) ?? recentIds.length;
  return workspaces.toSorted((a, b) => place(a) - place(b) || a.name.localeCompare(b.name, 'zh-CN'));
}

/** Returns the name, with a number behind it if it is already taken. */
export function allocateUniqueWorkspaceName(wanted: string, existing: readonly string[]): string {
  const name = normalizeWorkspaceName(wanted);
  const isTaken = (candidate: string) => existing.some((other) => sameWorkspaceName(other, candidate));
  let candidate = name;
  for (let number = 2; isTaken(candidate); number += 1) {
    const suffix = ` (${number})`;
    candidate = toWorkspaceName(name.slice(0, WORKSPACE_NAME_LENGTH - suffix.length)) + suffix;
  }
  return candidate;
}
