import { requireDrive } from '#core/base';
import type { WorkspaceService } from '#core/workspaces';
import type { FolderOwner } from '#shared/bridge/files';
import { ZarnError } from '#shared/lib/errors';

export interface WorkspaceRootDeps {
  workspaces: Pick<WorkspaceService, 'list'>;
  resolveConversationProjectDir(conversationId: string): Promise<string | undefined>;
}

export const UNBOUND_MESSAGE = '当前任务未绑定本地工作空间';

/** Returns the workspace's folder, falling back to the conversation's project directory. Rejects if its drive doesn't answer. */
export async function resolveWorkspaceToolsRoot(
  { workspaces, resolveConversationProjectDir }: WorkspaceRootDeps,
  { workspaceId, conversationId }: FolderOwner,
): Promise<string | undefined> {
  const known = workspaceId?.trim() ? await workspaces.list() : [];
  const hostPath = known.find(({ id }) => id === workspaceId?.trim())?.hostPath;
  const root = hostPath || (conversationId?.trim() ? await resolveConversationProjectDir(conversationId) : undefined);
  if (root) await requireDrive(root);
  return root;
}

export async function requireWorkspaceRoot(deps: WorkspaceRootDeps, owner: FolderOwner): Promise<string> {
  const root = await resolveWorkspaceToolsRoot(deps, owner);
  if (!root) throw new ZarnError(UNBOUND_MESSAGE, 'NO_WORKSPACE');
  return root;
}
