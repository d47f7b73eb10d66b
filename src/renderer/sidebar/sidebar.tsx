import { Plus } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useMatch, useNavigate } from 'react-router-dom';
import { useAppStore } from '../store/index.ts';
import { buildSidebarGroups, DEFAULT_WORKSPACE_GROUP_KEY } from '../store/sidebar-groups.ts';
import { UpdateNotice } from '../updates/update-notice.tsx';
import { AccountRow } from './account-row.tsx';
import { type PageLink, PageLinks } from './page-links.tsx';
import { type SidebarDialog, SidebarDialogs } from './sidebar-dialogs.tsx';
import { SidebarMenu, type SidebarTarget } from './sidebar-menu.tsx';
import { TaskGroup } from './task-group.tsx';
import { WorkspaceFolderMissingDialog } from './workspace-folder-missing-dialog.tsx';
import styles from './sidebar.module.css';

const DEFAULT_GROUP_LABEL = '本地任务';

export function Sidebar({ pageLinks, onSettings }: { pageLinks: readonly PageLink[]; onSettings(): void }) {
  const conversations = useAppStore((state) => state.conversations);
  const isLoaded = useAppStore((state) => state.conversationsLoaded);
  const workspaces = useAppStore((state) => state.workspaces);
  const beginNewConversation = useAppStore((state) => state.beginNewConversation);
  const missingFolder = useAppStore((state) => state.workspaceFolderMissing);
  const forgetMissingFolder = useAppStore((state) => state.forgetMissingFolder);
  const [menu, setMenu] = useState<SidebarTarget>();
  const [dialog, setDialog] = useState<SidebarDialog>();
  const openTaskId = useMatch('/chat/:id')?.params.id;
  const navigate = useNavigate();
  const groups = useMemo(() => buildSidebarGroups(conversations, workspaces), [conversations, workspaces]);

  function startNewTask() {
    beginNewConversation();
    void navigate('/');
  }

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key.toLowerCase() !== 'n' || !event.ctrlKey || event.shiftKey || event.altKey) return;
    // Ctrl+N would otherwise open a new browser window.
    event.preventDefault();
    startNewTask();
  });
  useEffect(() => {
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);

  return (
    <aside className={styles.sidebar}>
      <button type="button" className={styles.newTask} aria-keyshortcuts="Control+N" onClick={startNewTask}>
        <Plus />
        <span>新建任务</span>
        <kbd aria-hidden>Ctrl N</kbd>
      </button>
      <PageLinks links={pageLinks} />
      <nav className={styles.tasks} aria-label="任务">
        {isLoaded && groups.length === 0 && <p className={styles.empty}>还没有任务</p>}
        {groups.map((group) => (
          <TaskGroup
            key={group.key}
            group={group.key === DEFAULT_WORKSPACE_GROUP_KEY ? { ...group, label: DEFAULT_GROUP_LABEL } : group}
            openTaskId={openTaskId}
            menuOwner={menu && ('task' in menu ? menu.task.id : menu.group.key)}
            onMenu={setMenu}
          />
        ))}
      </nav>
      <UpdateNotice />
      <AccountRow onSettings={onSettings} />
      {menu && (
        <SidebarMenu
          target={menu}
          onClose={() => setMenu(undefined)}
          // Deferred, so that the menu restores the focus before the dialog takes it.
          onDialog={(next) => setTimeout(() => setDialog(next))}
        />
      )}
      {dialog && <SidebarDialogs dialog={dialog} onClose={() => setDialog(undefined)} />}
      {missingFolder && (
        <WorkspaceFolderMissingDialog
          {...missingFolder}
          onClose={() => forgetMissingFolder(missingFolder.workspaceId)}
          onRemove={(workspaceId) => {
            forgetMissingFolder(workspaceId);
            setDialog({ kind: 'remove-workspace', workspaceId, isFolderMissing: true });
          }}
        />
      )}
    </aside>
  );
}
