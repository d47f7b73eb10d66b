import { isRunActive } from '../chat-model/run.ts';
import { useAppStore } from '../store/index.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { unsentTextNotice } from './selection/selection-rules.ts';

interface WorkspaceRemoveDialogProps {
  workspaceId: string;
  onClose(): void;
}

export function WorkspaceRemoveDialog({ workspaceId, onClose }: WorkspaceRemoveDialogProps) {
  const removeWorkspace = useAppStore((state) => state.removeWorkspace);
  const workspace = useAppStore((state) => state.workspaces.find(({ id }) => id === workspaceId));
  const isFolderMissing = useAppStore((state) => state.workspaceAvailability[workspaceId]?.missing);
  const conversations = useAppStore((state) => state.conversations);
  const taskIds = conversations.filter((task) => task.workspaceId === workspaceId).map(({ id }) => id);
  const hasRunningTask = useAppStore((state) => taskIds.some((id) => isRunActive(state.runs[id])));
  const unsentNotice = useAppStore((state) => unsentTextNotice(taskIds, state));

  return (
    <ConfirmModal
      title="移除工作空间"
      desc={
        <>
          <p>{`确定从列表移除「${workspace?.name.trim() || '该工作空间'}」吗？`}</p>
          {taskIds.length > 0 && <p>{`其中 ${taskIds.length} 个任务的对话记录会一并删除，无法恢复。`}</p>}
          {unsentNotice && <p>{unsentNotice}</p>}
          {hasRunningTask && <p>有任务正在运行，结束后才能移除。</p>}
          {/* Said of a missing folder, too: its drive may be back by now. */}
          {workspace?.origin === 'app-created' && <p>文件夹由 PelvoDevu 创建，会连同其中的文件一起删除。</p>}
          {workspace?.origin !== 'app-created' && !isFolderMissing && <p>文件夹和其中的文件会保留。</p>}
        </>
      }
      confirmText="移除"
      busyText="移除中…"
      danger
      failure="移除失败"
      onConfirm={() => removeWorkspace(workspaceId).then(onClose)}
      onClose={onClose}
    />
  );
}
