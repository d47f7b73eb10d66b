import type { Conversation, DeleteConversationsResult } from '#shared/chat/chat';
import { isRunActive } from '../chat-model/run.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { useAction } from '../ui/use-action.ts';

interface ConversationSelectionDeleteDialogProps {
  tasks: Conversation[];
  onClose(): void;
}

/** Confirms the deletion of one task or a whole group. */
export function ConversationSelectionDeleteDialog({ tasks, onClose }: ConversationSelectionDeleteDialogProps) {
  const deleteConversations = useAppStore((state) => state.deleteConversations);
  const isRunning = useAppStore((state) => tasks.some(({ id }) => isRunActive(state.runs[id])));
  const { busy, error, run } = useAction();

  const remove = () =>
    run(async () => {
      const { failed } = await deleteConversations(tasks.map(({ id }) => id));
      if (failed.length > 0) showToast(failureText(failed));
      onClose();
    }, '删除失败');

  const subject = tasks.length === 1 ? `“${tasks[0]?.title}”` : `这 ${tasks.length} 个任务`;
  const consequence = isRunning ? '正在进行中的任务会被终止，对话记录将无法恢复。' : '删除后对话记录将无法恢复。';
  return (
    <ConfirmModal
      title="删除任务"
      desc={`确定删除${subject}吗？${consequence}`}
      confirmText="删除"
      cancelText="取消"
      busyText="删除中…"
      danger
      busy={busy}
      error={error}
      onConfirm={() => void remove()}
      onClose={onClose}
    />
  );
}

function failureText(failed: DeleteConversationsResult['failed']): string {
  const reason = failed[0]?.error;
  return `${failed.length} 个任务删除失败${reason ? `：${reason}` : ''}`;
}
