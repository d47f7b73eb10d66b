import { delay } from '#shared/async';
import type { StoreContext } from './context.ts';

/** A folder on a network drive may not answer for long. */
const FOLDER_CHECK_TIMEOUT_MS = 2000;

export interface WorkspaceFoldersSlice {
  /** What could not be opened as its folder is gone. */
  workspaceFolderMissing?: { name: string; workspaceId: string };
  forgetMissingFolder(workspaceId: string): void;
  /** Answers false when the folder is gone. */
  openWorkspaceFolder(workspaceId: string): Promise<boolean>;
  recreateWorkspaceFolder(workspaceId: string): Promise<boolean>;
}

export function createWorkspaceFoldersSlice(context: StoreContext): WorkspaceFoldersSlice {
  const { zarn, get, set } = context;

  function forgetMissingFolder(workspaceId: string): void {
    if (get().workspaceFolderMissing?.workspaceId === workspaceId) set({ workspaceFolderMissing: undefined });
  }

  return {
    forgetMissingFolder,
    async openWorkspaceFolder(workspaceId) {
      const workspace = get().workspaces.find(({ id }) => id === workspaceId);
      if (!workspace) throw new Error('工作空间不存在');
      if (await isFolderMissing(context, workspaceId)) {
        set({ workspaceFolderMissing: { name: workspace.name.trim() || '该工作空间', workspaceId } });
        return false;
      }
      await zarn.files.openPath(workspace.hostPath);
      return true;
    },
    async recreateWorkspaceFolder(workspaceId) {
      const isThere = await zarn.workspaces.ensureHostDir(workspaceId).catch(() => false);
      if (isThere) forgetMissingFolder(workspaceId);
      get().showToast(isThere ? '工作空间目录已重新创建' : '重新创建目录失败，请检查路径或权限', 2200);
      return isThere;
    },
  };
}

/** Only a definite answer counts: a failed or slow check is no reason to hold the user up. */
export async function isFolderMissing({ zarn }: Pick<StoreContext, 'zarn'>, workspaceId: string): Promise<boolean> {
  const isThere = zarn.workspaces.pathExists(workspaceId).catch(() => true);
  return !(await Promise.race([isThere, delay(FOLDER_CHECK_TIMEOUT_MS).then(() => true)]));
}
