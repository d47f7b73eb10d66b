import type { Workspace } from '#shared/files/workspace';
import { normalizeWorkspaceName } from '#shared/files/workspace-names';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

export const WORKSPACE_CHOICE_KEY = 'zarn.workspace-choice';

const RECENT_WORKSPACES = 20;
const NAME_LENGTH = 40;
const NAME_ATTEMPTS = 80;

export interface WorkspaceChoice {
  /** The workspace of the next new task. If unset, the task gets its own folder. */
  selectedWorkspaceId?: string;
  /** Most recent first. */
  recentWorkspaceIds: string[];
}

export function readWorkspaceChoice(storage: PageStorage): WorkspaceChoice {
  const stored = (readStored(storage, WORKSPACE_CHOICE_KEY) ?? {}) as Record<string, unknown>;
  const { selectedWorkspaceId: selected, recentWorkspaceIds: recent } = stored;
  return {
    selectedWorkspaceId: typeof selected === 'string' ? selected : undefined,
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

/** Returns the name, with a random suffix if it is already taken. */
export function allocateUniqueWorkspaceName(wanted: string, existing: readonly string[]): string {
  const name = normalizeWorkspaceName(wanted);
  const taken = new Set(existing.map((other) => other.trim().toLowerCase()));
  if (!taken.has(name.toLowerCase())) return name;
  for (let attempt = 0; attempt < NAME_ATTEMPTS; attempt += 1) {
    const candidate = `${name.slice(0, NAME_LENGTH - 3)}${100 + Math.floor(Math.random() * 900)}`;
    if (!taken.has(candidate.toLowerCase())) return candidate;
  }
  throw new Error('无法生成唯一的工作空间名称，请重试');
}
