import { create } from 'zustand';
import type { Conversation } from '#shared/chat/chat';
import { showToast, useAppStore, userSwitch } from '../../store/index.ts';
import {
  deletionFailureText,
  extendSidebarSelection,
  isSelectable,
  toggleSidebarSelection,
  WAITING_TASK_NOTICE,
} from './selection-rules.ts';

interface Selection {
  /** The key of the group in batch mode, whose rows have check boxes. Without it, rows are picked with Ctrl. */
  batchWorkspaceId?: string;
  selectedIds: ReadonlySet<string>;
  /** The last row clicked with Ctrl. */
  selectionAnchorId?: string;
  batchError?: string;
}

const NONE: Selection = { selectedIds: new Set() };

export const useSelection = create<Selection>(() => NONE);
userSwitch.register({ reset: clearSelection });

const canSelect = (task: Conversation) => isSelectable(task, useAppStore.getState().runs[task.id]);

/** Also ends batch mode. */
export function clearSelection(): void {
  useSelection.setState(NONE, true);
}

export function beginBatchMode(batchWorkspaceId: string): void {
  useSelection.setState({ ...NONE, batchWorkspaceId }, true);
}

export function selectInBatch(tasks: Conversation[]): void {
  useSelection.setState({ selectedIds: new Set(tasks.filter(canSelect).map(({ id }) => id)), batchError: undefined });
}

export function toggleBatchConversation(task: Conversation): void {
  if (!canSelect(task)) return;
  useSelection.setState(({ selectedIds }) => ({
    selectedIds: toggleSidebarSelection(selectedIds, task.id),
    batchError: undefined,
  }));
}

/** Returns true if the click changed the selection and must not open the task. */
export function handleShadowConversationClick(
  { ctrlKey, shiftKey }: { ctrlKey: boolean; shiftKey: boolean },
  task: Conversation,
  visibleTasks: Conversation[],
): boolean {
  const { batchWorkspaceId, selectedIds, selectionAnchorId } = useSelection.getState();
  if (batchWorkspaceId) return false;
  if (!ctrlKey || !canSelect(task)) {
    clearSelection();
    return false;
  }
  const visibleIds = visibleTasks.filter(canSelect).map(({ id }) => id);
  useSelection.setState({
    selectedIds: shiftKey
      ? extendSidebarSelection(selectedIds, visibleIds, selectionAnchorId, task.id)
      : toggleSidebarSelection(selectedIds, task.id),
    selectionAnchorId: task.id,
  });
  return true;
}

/** Leaves exactly the tasks that could not be deleted selected. */
export async function confirmSelectionDelete(tasks: Conversation[]): Promise<void> {
  // A task may have begun to wait for an answer while the dialog was open.
  const refused = tasks.filter((task) => !canSelect(task)).map(({ id }) => ({ id, error: WAITING_TASK_NOTICE }));
  const result = await useAppStore.getState().deleteConversations(tasks.filter(canSelect).map(({ id }) => id));
  const failed = [...result.failed, ...refused];
  if (failed.length === 0) return clearSelection();
  const message = deletionFailureText(failed);
  useSelection.setState(({ batchWorkspaceId }) => ({
    selectedIds: new Set(failed.map(({ id }) => id)),
    batchError: batchWorkspaceId && message,
  }));
  showToast(message, 4000);
}

/** Batch mode ends with the last of its selected tasks. */
export function dropFromSelection(taskId: string): void {
  const selectedIds = new Set(useSelection.getState().selectedIds);
  if (!selectedIds.delete(taskId)) return;
  if (selectedIds.size === 0) clearSelection();
  else useSelection.setState({ selectedIds });
}
