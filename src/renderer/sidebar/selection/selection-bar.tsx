import { useEffect } from 'react';
import { useShallow } from 'zustand/shallow';
import type { Conversation } from '#shared/chat/chat';
import { useAppStore } from '../../store/index.ts';
import type { SidebarGroup } from '../../store/sidebar-groups.ts';
import { isSelectable } from './selection-rules.ts';
import { clearSelection, selectInBatch, useSelection } from './selection-store.ts';
import styles from './selection-bar.module.css';

interface SelectionBarProps {
  groups: SidebarGroup[];
  onDelete(tasks: Conversation[]): void;
}

/** Shown in batch mode, and while tasks are picked with Ctrl. */
export function SelectionBar({ groups, onDelete }: SelectionBarProps) {
  const { batchWorkspaceId, selectedIds, batchError } = useSelection();
  const batchGroup = groups.find(({ key }) => key === batchWorkspaceId);
  const tasks = batchGroup?.items ?? (selectedIds.size > 0 ? groups.flatMap(({ items }) => items) : []);
  const selectable = useAppStore(useShallow(({ runs }) => tasks.filter((task) => isSelectable(task, runs[task.id]))));
  const selected = selectable.filter(({ id }) => selectedIds.has(id));

  const hasLostGroup = batchWorkspaceId !== undefined && !batchGroup;
  useEffect(() => {
    if (hasLostGroup) clearSelection();
  }, [hasLostGroup]);

  if (!batchGroup && selected.length === 0) return null;
  const isAllSelected = selected.length > 0 && selected.length === selectable.length;
  return (
    <div className={styles.bar} role="group" aria-label="批量操作">
      <span className={styles.count} role="status">
        已选 {selected.length} 项
      </span>
      {batchGroup && (
        <button type="button" onClick={() => selectInBatch(isAllSelected ? [] : selectable)}>
          {isAllSelected ? '全不选' : '全选'}
        </button>
      )}
      <button
        type="button"
        className={styles.delete}
        disabled={selected.length === 0}
        onClick={() => onDelete(selected)}
      >
        删除
      </button>
      <button type="button" onClick={clearSelection}>
        取消
      </button>
      {batchError && (
        <p className={styles.error} role="alert">
          {batchError}
        </p>
      )}
    </div>
  );
}
