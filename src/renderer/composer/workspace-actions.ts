import { WORKSPACE_ALREADY_REGISTERED, type Workspace } from '#shared/files/workspace';
import { toWorkspaceName } from '#shared/files/workspace-names';
import { errorCode } from '#shared/lib/errors';
import { zarn } from '../bridge/zarn.ts';
import { useAppStore } from '../store/index.ts';
import { allocateUniqueWorkspaceName, isUserSelectableWorkspace, sortWorkspaces } from '../store/workspace-choice.ts';
import { filterWorkspacesWithExistingHostDir, folderNameFromPath, sameHostPath } from './host-folders.ts';

interface OfferedWorkspaces {
  /** Workspaces whose folder exists, most recently used first. */
  offered: Workspace[];
  /** Workspaces confirmed missing. Excludes failed checks, since a network drive may just be slow or offline. */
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

/** Opens a folder picker and selects the folder's workspace, creating it if needed. */
export async function pickLocalFolder(startPath: string | undefined): Promise<void> {
  const folder = await zarn.files.selectDirectory(startPath);
  if (!folder || (await selectWorkspaceOf(folder))) return;
  const { workspaces, createWorkspace } = useAppStore.getState();
  const takenNames = workspaces.map(({ name }) => name);
  const wantedName = toWorkspaceName(folderNameFromPath(folder));
  try {
    await createWorkspace(allocateUniqueWorkspaceName(wantedName, takenNames), folder);
  } catch (error) {
    // The workspace list may have failed to load for the lookup above.
    const isRegistered = errorCode(error) === WORKSPACE_ALREADY_REGISTERED;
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
