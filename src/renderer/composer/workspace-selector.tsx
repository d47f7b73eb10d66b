/*
 * Offers a menu that sets the workspace in the app store, where the selection lives; the
 * components keep only passing state, such as a running folder picker or the workspace to remove.
 * Opening the menu mounts the list, which asks readOfferedWorkspaces for the folders that exist
 * and may move the selection off a missing one. Choosing a local folder goes through
 * pickLocalFolder, which selects or creates its workspace.
 */
import { Folder, FolderMinus, FolderPlus, FolderX } from 'lucide-react';
import { useEffect, useState } from 'react';
import { DEFAULT_TASK_WORKSPACE_NAME, type Workspace } from '#shared/files/workspace';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { SidebarDialogs } from '../sidebar/sidebar-dialogs.tsx';
import { showToast, useAppStore } from '../store/index.ts';
import { isUserSelectableWorkspace } from '../store/workspace-choice.ts';
import { Menu, MenuItem, MenuSeparator } from '../ui/menu.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { PickerButton } from './picker-button.tsx';
import { pickLocalFolder, readOfferedWorkspaces } from './workspace-actions.ts';
import styles from './workspace-selector.module.css';

const PICK_ERROR_MS = 5000;

/** Selects the workspace for the next new task. */
export function WorkspaceSelector() {
  // An id that isn't in the list, or whose workspace the user can't select, gives undefined. The
  // menu treats that as the default workspace: its item is checked and the item for removal is
  // hidden.
  const selected = useAppStore(({ workspaces, selectedWorkspaceId }) =>
    workspaces.find((workspace) => workspace.id === selectedWorkspaceId && isUserSelectableWorkspace(workspace)),
  );
  // Before the list has loaded, the lookup above may find nothing, so the stored name fills in.
  // After loading it is ignored, so that a stale name can't hide the default one.
  const expectedName = useAppStore((state) => (state.workspacesLoaded ? undefined : state.selectedWorkspaceName));
  const setWorkspace = useAppStore((state) => state.setWorkspace);
  const [isPicking, setPicking] = useState(false);
  // Kept apart from the selection, so the dialog stays on its workspace even if another one gets
  // selected meanwhile.
  const [removedId, setRemovedId] = useState<string>();

  async function pick() {
    setPicking(true);
    try {
      await pickLocalFolder(selected?.hostPath);
    } catch (error) {
      showToast(friendlyIpcErrorMessage(error, '选择文件夹创建工作空间失败'), PICK_ERROR_MS);
    } finally {
      // Runs after a failure or a cancelled picker too, or else the button would stay disabled.
      setPicking(false);
    }
  }

  const label = selected?.name ?? expectedName ?? DEFAULT_TASK_WORKSPACE_NAME;
  return (
    <>
      <Menu
        side="top"
        trigger={
          <PickerButton
            icon={<Folder />}
            disabled={isPicking}
            title={selected?.hostPath}
            aria-label={`工作空间：${label}`}
            data-testid="composer-workspace"
          >
            {label}
          </PickerButton>
        }
      >
        <OfferedWorkspaceItems selected={selected} />
        <MenuSeparator />
        <MenuItem icon={<FolderPlus />} onSelect={() => void pick()}>
          选择本地文件夹…
        </MenuItem>
        <MenuItem
          icon={<FolderX />}
          hint="文件存入默认工作空间，任务列在「本地任务」下"
          checked={!selected}
          onSelect={() => setWorkspace(undefined)}
        >
          {DEFAULT_TASK_WORKSPACE_NAME}
        </MenuItem>
        {selected && (
          <MenuItem icon={<FolderMinus />} onSelect={() => setRemovedId(selected.id)}>
            从列表移除「{selected.name}」
          </MenuItem>
        )}
      </Menu>
      {removedId && (
        <SidebarDialogs
          dialog={{ kind: 'remove-workspace', workspaceId: removedId }}
          onClose={() => setRemovedId(undefined)}
        />
      )}
    </>
  );
}

/** Mounted only while the menu is open, so the folders are checked each time it opens. */
function OfferedWorkspaceItems({ selected }: { selected: Workspace | undefined }) {
  const setWorkspace = useAppStore((state) => state.setWorkspace);
  // Undefined while the folders are being checked; an empty array means that none can be offered.
  const [offered, setOffered] = useState<Workspace[]>();

  useEffect(() => {
    // The checks may outlast the menu. A result that comes after closing is dropped, so that it
    // can't change the selection behind the user's back.
    let isOpen = true;
    void readOfferedWorkspaces().then(({ offered, missingIds }) => {
      if (!isOpen) return;
      setOffered(offered);
      const { selectedWorkspaceId = '' } = useAppStore.getState();
      // Read after the checks, since the user may have chosen another workspace while they ran.
      // Only a folder confirmed missing gives up its selection; if nothing is offered, the id is
      // undefined, which means the default workspace.
      if (missingIds.has(selectedWorkspaceId)) setWorkspace(offered[0]?.id);
    });
    return () => {
      isOpen = false;
    };
  }, [setWorkspace]);

  if (!offered) {
    return (
      <div className={styles.note} role="status">
        <Spinner /> 正在检查文件夹
      </div>
    );
  }
  if (offered.length === 0) return <div className={styles.note}>没有可用的工作空间</div>;
  return (
    <div className={styles.list}>
      {offered.map((workspace) => (
        <MenuItem
          key={workspace.id}
          icon={<Folder />}
          title={workspace.hostPath}
          checked={workspace.id === selected?.id}
          onSelect={() => setWorkspace(workspace.id)}
        >
          {workspace.name}
        </MenuItem>
      ))}
    </div>
  );
}
