import type { Workspace } from '#shared/files/workspace';
import { errorMessage } from '#shared/lib/errors';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore } from '../store/index.ts';
import { allocateUniqueWorkspaceName, isUserSelectableWorkspace, sortWorkspaces } from '../store/workspace-choice.ts';
import { filterWorkspacesWithExistingHostDir, folderNameFromPath, sameHostPath } from './host-folders.ts';

interface OfferedWorkspaces {
  /** Those whose folder is there, the latest used first. */
  offered: Workspace[];
  /** Folders that are certainly gone; a network drive may only be slow or away. */
  missingIds: Set<string>;
}

export async function readOfferedWorkspaces(): Promise<OfferedWorkspaces> {
  const { workspacesLoaded, workspaceError, refreshWorkspaces } = useAppStore.getState();
  if (!workspacesLoaded || workspaceError) await refreshWorkspaces();
  const { workspaces, recentWorkspaceIds } = useAppStore.getState();
  const missingIds = new Set<string>();
  const selectable = workspaces.filter(isUserSelectableWorkspace);
  const existing = await filterWorkspacesWithExistingHostDir(selectable, async (id) => {
    const exists = await zarn.workspaces.pathExists(id);
    if (!exists) missingIds.add(id);
    return exists;
  });
  return { offered: sortWorkspaces(existing, recentWorkspaceIds), missingIds };
}

/** Asks for a folder and selects its workspace, which is made when there is none yet. */
export async function pickLocalFolder(startPath: string | undefined): Promise<void> {
  const folder = await zarn.files.selectDirectory(startPath);
  if (!folder || (await selectWorkspaceOf(folder))) return;
  const { workspaces, createWorkspace } = useAppStore.getState();
  const takenNames = workspaces.map(({ name }) => name);
  try {
    await createWorkspace(allocateUniqueWorkspaceName(folderNameFromPath(folder), takenNames), folder);
  } catch (error) {
    // The list may not have been read when it was searched.
    const isRegistered = errorMessage(error).includes('该文件夹已是工作空间');
    if (!isRegistered || !(await selectWorkspaceOf(folder))) throw error;
  }
}

async function selectWorkspaceOf(folder: string): Promise<boolean> {
  await useAppStore.getState().refreshWorkspaces();
  const { workspaces, setWorkspace } = useAppStore.getState();
  const workspace = workspaces.filter(isUserSelectableWorkspace).find(({ hostPath }) => sameHostPath(hostPath, folder));
  if (workspace) setWorkspace(workspace.id);
  return workspace !== undefined;
}
