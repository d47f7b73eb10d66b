import { FolderOpen, ListChecks, Pencil, Plus, Trash2 } from 'lucide-react';
import { useNavigate } from 'react-router-dom';
import type { Conversation } from '#shared/chat/chat';
import { envOfConversation } from '#shared/chat/conversation-ids';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { CRON_GROUP_KEY, DEFAULT_WORKSPACE_GROUP_KEY, type SidebarGroup } from '../store/sidebar-groups.ts';
import { MenuItem, MenuSeparator, type Point, PointMenu } from '../ui/menu.tsx';
import { startNewCloudTask } from './new-cloud-task.ts';
import { WAITING_TASK_NOTICE } from './selection/selection-rules.ts';
import { beginBatchMode } from './selection/selection-store.ts';
import type { SidebarDialog } from './sidebar-dialogs.tsx';
import { isWaitingForAnswer } from './task-mark.ts';

/** The menu's position and the task or group it applies to. */
export type SidebarTarget = { at: Point } & ({ task: Conversation } | { group: SidebarGroup });

interface SidebarMenuProps {
  target: SidebarTarget;
  onClose(): void;
  onDialog(dialog: SidebarDialog): void;
}

export function SidebarMenu({ target, onClose, onDialog }: SidebarMenuProps) {
  return (
    <PointMenu at={target.at} onClose={onClose}>
      {'task' in target ? (
        <TaskItems task={target.task} onDialog={onDialog} />
      ) : (
        <GroupItems group={target.group} onDialog={onDialog} />
      )}
    </PointMenu>
  );
}

type DialogOpener = Pick<SidebarMenuProps, 'onDialog'>;

function TaskItems({ task, onDialog }: { task: Conversation } & DialogOpener) {
  const openTaskFolder = useAppStore((state) => state.openTaskFolder);

  function confirmDeletion() {
    const { runs } = useAppStore.getState();
    if (isWaitingForAnswer(runs[task.id])) showToast(WAITING_TASK_NOTICE);
    else onDialog({ kind: 'delete', task });
  }

  return (
    <>
      <MenuItem icon={<Pencil />} onSelect={() => onDialog({ kind: 'rename', task })}>
        重命名
      </MenuItem>
      {envOfConversation(task) === '本地' && <OpenFolderItem open={() => openTaskFolder(task)} onDialog={onDialog} />}
      <MenuSeparator />
      <MenuItem icon={<Trash2 />} danger onSelect={confirmDeletion}>
        删除
      </MenuItem>
    </>
  );
}

function GroupItems({ group, onDialog }: { group: SidebarGroup } & DialogOpener) {
  const openDefaultFolder = useAppStore((state) => state.openDefaultFolder);
  const openWorkspaceFolder = useAppStore((state) => state.openWorkspaceFolder);
  const navigate = useNavigate();

  const batchItem = (
    <MenuItem icon={<ListChecks />} onSelect={() => beginBatchMode(group.key)}>
      批量管理
    </MenuItem>
  );
  const removeItem = (label: string, dialog: SidebarDialog) => (
    <MenuItem icon={<Trash2 />} danger onSelect={() => onDialog(dialog)}>
      {label}
    </MenuItem>
  );
  const removeWorkspaceItem = removeItem('从列表移除', { kind: 'remove-workspace', workspaceId: group.key });

  if (!group.workspace) {
    return (
      <>
        <MenuItem
          icon={<Plus />}
          onSelect={() => void startNewCloudTask().then((isStarted) => isStarted && navigate('/'))}
        >
          新建云电脑任务
        </MenuItem>
        {batchItem}
      </>
    );
  }
  const isSection = group.key === DEFAULT_WORKSPACE_GROUP_KEY || group.key === CRON_GROUP_KEY;
  return (
    <>
      <OpenFolderItem open={isSection ? openDefaultFolder : () => openWorkspaceFolder(group.key)} onDialog={onDialog} />
      {batchItem}
      <MenuSeparator />
      {isSection ? removeItem('删除全部任务', { kind: 'delete-group', group }) : removeWorkspaceItem}
    </>
  );
}

function OpenFolderItem({ open, onDialog }: { open(): Promise<unknown> } & DialogOpener) {
  async function select() {
    try {
      await open();
    } catch (error) {
      onDialog({ kind: 'notice', text: friendlyIpcErrorMessage(error, '打开文件夹失败') });
    }
  }

  return (
    <MenuItem icon={<FolderOpen />} onSelect={() => void select()}>
      打开文件夹
    </MenuItem>
  );
}
