import type { Conversation } from '#shared/chat/chat';
import { isRunActive } from '../chat-model/run.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { deletionNotice, WAITING_TASK_NOTICE } from './selection/selection-rules.ts';
import { dropFromSelection } from './selection/selection-store.ts';
import { isWaitingForAnswer } from './task-mark.ts';

export function TaskDeleteDialog({ task, onClose }: { task: Conversation; onClose(): void }) {
  const isRunning = useAppStore((state) => isRunActive(state.runs[task.id]));
  const notice = useAppStore((state) => deletionNotice([task], state));

  async function remove(): Promise<void> {
    const { runs, deleteConversation } = useAppStore.getState();
    // The task may have begun to wait while the dialog was open.
    if (isWaitingForAnswer(runs[task.id])) showToast(WAITING_TASK_NOTICE);
    else await deleteConversation(task.id).then(() => dropFromSelection(task.id));
    onClose();
  }

  const consequence = isRunning ? '正在进行中的任务会被终止，对话记录将无法恢复。' : '删除后对话记录将无法恢复。';
  return (
    <ConfirmModal
      title="删除任务"
      desc={`确定删除「${task.title}」吗？${consequence}${notice}`}
      confirmText="删除"
      busyText="删除中…"
      danger
      failure="删除失败"
      onConfirm={remove}
      onClose={onClose}
    />
  );
}
