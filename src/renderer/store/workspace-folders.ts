import type { Conversation } from '#shared/chat/chat';
import { withTimeout } from '#shared/lib/async';
import type { StoreContext } from './context.ts';

/** A folder on a network drive may take a long time to respond. */
const FOLDER_CHECK_TIMEOUT_MS = 2000;

export interface WorkspaceFoldersSlice {
  /** Set when a task or workspace could not be opened because its folder is missing. */
  workspaceFolderMissing?: { name: string; workspaceId: string };
  forgetMissingFolder(workspaceId: string): void;
  /** Resolves to false if the folder is missing. */
  openWorkspaceFolder(workspaceId: string): Promise<boolean>;
  /** Opens the task's working directory. */
  openTaskFolder(task: Conversation): Promise<void>;
  /** Opens the root folder of tasks that have no workspace. */
  openDefaultFolder(): Promise<void>;
  recreateWorkspaceFolder(workspaceId: string): Promise<boolean>;
}

export function createWorkspaceFoldersSlice(context: StoreContext): WorkspaceFoldersSlice {
  const { zarn, get, set, showToast } = context;

  function forgetMissingFolder(workspaceId: string): void {
    if (get().workspaceFolderMissing?.workspaceId === workspaceId) set({ workspaceFolderMissing: undefined });
  }

  async function openWorkspaceFolder(workspaceId: string): Promise<boolean> {
    const workspace = get().workspaces.find(({ id }) => id === workspaceId);
    if (!workspace) throw new Error('工作空间不存在');
    if (await isFolderMissing(context, workspaceId)) {
      set({ workspaceFolderMissing: { name: workspace.name.trim() || '该工作空间', workspaceId } });
      return false;
    }
    await openFolder(workspace.hostPath);
    return true;
  }

  async function openDefaultFolder(): Promise<void> {
    await openFolder(await zarn.workspaces.getDefaultRoot(), '默认工作空间目录暂不可用');
  }

  /** Replaces the system's error message, which would not help the user. */
  async function openFolder(path: string, failure = '打开文件夹失败'): Promise<void> {
    await zarn.files.openPath(path).catch(() => {
      throw new Error(failure);
    });
  }

  return {
    forgetMissingFolder,
    openWorkspaceFolder,
    openDefaultFolder,
    async openTaskFolder({ id, workspaceId = '' }) {
      if (get().workspaces.some((workspace) => workspace.id === workspaceId)) {
        await openWorkspaceFolder(workspaceId);
        return;
      }
      const folder = await zarn.workspaces.resolveConversationDirectory(id).catch(() => undefined);
      const hostPath = folder?.ok && folder.hostPath?.trim();
      await (hostPath ? openFolder(hostPath) : openDefaultFolder());
    },
    async recreateWorkspaceFolder(workspaceId) {
      const exists = await zarn.workspaces.ensureHostDir(workspaceId).catch(() => false);
      if (exists) forgetMissingFolder(workspaceId);
      showToast(exists ? '工作空间目录已重新创建' : '重新创建目录失败，请检查路径或权限', 2200);
      return exists;
    },
  };
}

/** A check that fails or times out counts as "not missing", so that it does not block the user. */
export async function isFolderMissing({ zarn }: Pick<StoreContext, 'zarn'>, workspaceId: string): Promise<boolean> {
  const exists = zarn.workspaces.pathExists(workspaceId).catch(() => true);
  return !(await withTimeout(exists, FOLDER_CHECK_TIMEOUT_MS, () => true));
}
