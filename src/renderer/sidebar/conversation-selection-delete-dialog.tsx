import type { Conversation } from '#shared/chat/chat';
import { isRunActive } from '../chat-model/run.ts';
import { useAppStore } from '../store/index.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { deletionNotice } from './selection/selection-rules.ts';

interface ConversationSelectionDeleteDialogProps {
  conversations: Conversation[];
  /** Names the group if all of its tasks are deleted. */
  groupLabel?: string;
  /** A rejection keeps the dialog open. */
  onConfirm(): Promise<void>;
  onClose(): void;
}

export function ConversationSelectionDeleteDialog(props: ConversationSelectionDeleteDialogProps) {
  const { conversations, groupLabel, onConfirm, onClose } = props;
  const runActive = useAppStore((state) => conversations.some(({ id }) => isRunActive(state.runs[id])));
  const notice = useAppStore((state) => deletionNotice(conversations, state));
  const scope = groupLabel ? `「${groupLabel}」中的全部` : '选中的';
  const consequence = runActive
    ? '其中有正在进行中的任务，删除后将终止任务且对话记录无法恢复。'
    : '删除后对话记录将无法恢复。';
  return (
    <ConfirmModal
      title={groupLabel ? '删除全部任务' : '删除选中的任务'}
      desc={`确定删除${scope} ${conversations.length} 个任务吗？${consequence}${notice}`}
      confirmText="删除"
      busyText="删除中…"
      danger
      failure="删除失败"
      onConfirm={() => onConfirm().then(onClose)}
      onClose={onClose}
    />
  );
}
