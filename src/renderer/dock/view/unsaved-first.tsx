import { type ReactNode, useState } from 'react';
import { useUnsavedTabs, useWaitingFileUse } from '../../store/unsaved-tabs.ts';
import { UnaskedDialog } from '../../ui/unasked-dialog.tsx';
import { closeOrphanedDock, dockKeyOf, useDockStore, useOrphanedDocks } from '../index.ts';
import { UnsavedDialog } from './unsaved-dialog.tsx';

interface UnsavedFirstProps {
  /** The tasks whose tabs are about to close. Without it, all tabs are. */
  taskIds?: readonly string[];
  onCancel(): void;
  /** The dialog that confirms the action which closes the tabs. */
  children: ReactNode;
}

/** Asks about unsaved changes before it shows a dialog whose action would discard them. */
export function UnsavedFirst({ taskIds, onCancel, children }: UnsavedFirstProps) {
  const [tabIds, setTabIds] = useState(() => unsavedTabsOf(taskIds));
  if (tabIds.length === 0) return children;
  return <UnsavedDialog tabIds={tabIds} onProceed={() => setTabIds([])} onCancel={onCancel} />;
}

/** Asks about the unsaved changes of a task that another device has deleted. */
export function OrphanedDocks() {
  const taskId = useOrphanedDocks(({ taskIds }) => taskIds[0]);
  return (
    <UnaskedDialog>
      {taskId && (
        <UnsavedDialog
          key={taskId}
          reason="任务已在其他设备上删除。"
          tabIds={unsavedTabsOf([taskId])}
          onProceed={() => closeOrphanedDock(taskId)}
        />
      )}
    </UnaskedDialog>
  );
}

function unsavedTabsOf(taskIds: readonly string[] | undefined): string[] {
  const unsaved = useUnsavedTabs.getState();
  if (!taskIds) return Object.keys(unsaved);
  const { byConversation } = useDockStore.getState();
  const tabs = taskIds.flatMap((id) => byConversation[dockKeyOf(id)]?.tabs ?? []);
  return tabs.flatMap(({ id }) => (id in unsaved ? [id] : []));
}

/** Asks about unsaved changes before their files are sent, uploaded or shared. */
export function UnsavedFileQuestion() {
  const use = useWaitingFileUse((state) => state.use);
  // After Enter, the user may go on with the next message.
  return (
    <UnaskedDialog>
      {use && (
        <UnsavedDialog
          tabIds={use.tabIds}
          otherwise="不保存则使用上次保存的内容"
          onProceed={() => use.answer(true)}
          onCancel={() => use.answer(false)}
        />
      )}
    </UnaskedDialog>
  );
}
