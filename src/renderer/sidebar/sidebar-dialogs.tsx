import type { Conversation } from '#shared/chat';
import { NoticeModal } from '../ui/notice-modal.tsx';
import { TaskRenameDialog } from './task-rename-dialog.tsx';
import { TasksDeleteDialog } from './tasks-delete-dialog.tsx';
import { WorkspaceRemoveDialog } from './workspace-remove-dialog.tsx';

export type SidebarDialog =
  | { kind: 'rename'; task: Conversation }
  | { kind: 'delete'; tasks: Conversation[] }
  | { kind: 'remove-workspace'; workspaceId: string }
  | { kind: 'notice'; text: string };

interface SidebarDialogsProps {
  dialog: SidebarDialog;
  onClose(): void;
  /** Tasks are gone, and with them perhaps the one that the window shows. */
  onDeleted(taskIds: string[]): void;
}

export function SidebarDialogs({ dialog, ...events }: SidebarDialogsProps) {
  switch (dialog.kind) {
    case 'rename':
      return <TaskRenameDialog task={dialog.task} onClose={events.onClose} />;
    case 'delete':
      return <TasksDeleteDialog tasks={dialog.tasks} {...events} />;
    case 'remove-workspace':
      return <WorkspaceRemoveDialog workspaceId={dialog.workspaceId} {...events} />;
    case 'notice':
      return <NoticeModal text={dialog.text} onClose={events.onClose} />;
  }
}
