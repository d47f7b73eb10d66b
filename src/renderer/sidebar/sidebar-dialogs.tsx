import type { Conversation } from '#shared/chat/chat';
import { NoticeModal } from '../ui/notice-modal.tsx';
import { ConversationSelectionDeleteDialog } from './conversation-selection-delete-dialog.tsx';
import { TaskRenameDialog } from './task-rename-dialog.tsx';
import { WorkspaceRemoveDialog } from './workspace-remove-dialog.tsx';

export type SidebarDialog =
  | { kind: 'rename'; task: Conversation }
  | { kind: 'delete'; tasks: Conversation[] }
  | { kind: 'remove-workspace'; workspaceId: string; isFolderMissing?: boolean }
  | { kind: 'notice'; text: string };

interface SidebarDialogsProps {
  dialog: SidebarDialog;
  onClose(): void;
}

export function SidebarDialogs({ dialog, onClose }: SidebarDialogsProps) {
  switch (dialog.kind) {
    case 'rename':
      return <TaskRenameDialog task={dialog.task} onClose={onClose} />;
    case 'delete':
      return <ConversationSelectionDeleteDialog tasks={dialog.tasks} onClose={onClose} />;
    case 'remove-workspace':
      return (
        <WorkspaceRemoveDialog
          workspaceId={dialog.workspaceId}
          isFolderMissing={dialog.isFolderMissing}
          onClose={onClose}
        />
      );
    case 'notice':
      return <NoticeModal text={dialog.text} onClose={onClose} />;
  }
}
