import type { Conversation } from '#shared/chat/chat';
import { UnsavedFirst } from '../dock/view/unsaved-first.tsx';
import { showToast, useAppStore } from '../store/index.ts';
import type { SidebarGroup } from '../store/sidebar-groups.ts';
import { NoticeModal } from '../ui/notice-modal.tsx';
import { ConversationSelectionDeleteDialog } from './conversation-selection-delete-dialog.tsx';
import { deletionFailureText } from './selection/selection-rules.ts';
import { clearSelection, confirmSelectionDelete, useSelection } from './selection/selection-store.ts';
import { TaskDeleteDialog } from './task-delete-dialog.tsx';
import { TaskRenameDialog } from './task-rename-dialog.tsx';
import { WorkspaceRemoveDialog } from './workspace-remove-dialog.tsx';

export type SidebarDialog =
  | { kind: 'rename'; task: Conversation }
  | { kind: 'delete'; task: Conversation }
  | { kind: 'delete-selection'; tasks: Conversation[] }
  | { kind: 'delete-group'; group: SidebarGroup }
  | { kind: 'remove-workspace'; workspaceId: string }
  | { kind: 'notice'; text: string };

interface SidebarDialogsProps {
  dialog: SidebarDialog;
  onClose(): void;
}

async function deleteGroup({ key, items }: SidebarGroup): Promise<void> {
  const { failed } = await useAppStore.getState().deleteConversations(items.map(({ id }) => id));
  if (useSelection.getState().batchWorkspaceId === key) clearSelection();
  if (failed.length > 0) showToast(deletionFailureText(failed), 4000);
}

/** The tasks that confirming the dialog deletes. */
function deletedTaskIds(dialog: SidebarDialog): string[] {
  switch (dialog.kind) {
    case 'delete':
      return [dialog.task.id];
    case 'delete-selection':
      return dialog.tasks.map(({ id }) => id);
    case 'delete-group':
      return dialog.group.items.map(({ id }) => id);
    case 'remove-workspace': {
      const { conversations } = useAppStore.getState();
      return conversations.flatMap(({ id, workspaceId }) => (workspaceId === dialog.workspaceId ? [id] : []));
    }
    default:
      return [];
  }
}

export function SidebarDialogs({ dialog, onClose }: SidebarDialogsProps) {
  return (
    <UnsavedFirst taskIds={deletedTaskIds(dialog)} onCancel={onClose}>
      <RequestedDialog dialog={dialog} onClose={onClose} />
    </UnsavedFirst>
  );
}

function RequestedDialog({ dialog, onClose }: SidebarDialogsProps) {
  switch (dialog.kind) {
    case 'rename':
      return <TaskRenameDialog task={dialog.task} onClose={onClose} />;
    case 'delete':
      return <TaskDeleteDialog task={dialog.task} onClose={onClose} />;
    case 'delete-selection':
      return (
        <ConversationSelectionDeleteDialog
          conversations={dialog.tasks}
          onConfirm={() => confirmSelectionDelete(dialog.tasks)}
          onClose={onClose}
        />
      );
    case 'delete-group':
      return (
        <ConversationSelectionDeleteDialog
          conversations={dialog.group.items}
          groupLabel={dialog.group.label}
          onConfirm={() => deleteGroup(dialog.group)}
          onClose={onClose}
        />
      );
    case 'remove-workspace':
      return <WorkspaceRemoveDialog workspaceId={dialog.workspaceId} onClose={onClose} />;
    case 'notice':
      return <NoticeModal text={dialog.text} onClose={onClose} />;
  }
}
