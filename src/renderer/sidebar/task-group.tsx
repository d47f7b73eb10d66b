import { ChevronRight, Clock, Folder } from 'lucide-react';
import { useState } from 'react';
import { CRON_GROUP_KEY, type SidebarGroup } from '../store/sidebar-groups.ts';
import { MenuButton } from './menu-button.tsx';
import type { SidebarTarget } from './sidebar-menu.tsx';
import { TaskRow } from './task-row.tsx';
import styles from './task-group.module.css';

/** The number of tasks shown until the user expands the list. */
const TASK_LIST_PREVIEW_LIMIT = 10;

interface TaskGroupProps {
  group: SidebarGroup;
  openTaskId: string | undefined;
  /** The id of the task or group whose menu is open. */
  menuOwner: string | undefined;
  onMenu(target: SidebarTarget): void;
}

export function TaskGroup({ group, openTaskId, menuOwner, onMenu }: TaskGroupProps) {
  const { label, items } = group;
  const [isCollapsed, setCollapsed] = useState(false);
  const [showsAll, setShowsAll] = useState(false);
  const GroupIcon = group.key === CRON_GROUP_KEY ? Clock : Folder;
  const hidden = items.length - TASK_LIST_PREVIEW_LIMIT;
  const tasks = showsAll ? items : items.slice(0, TASK_LIST_PREVIEW_LIMIT);
  return (
    <section aria-label={label}>
      <div
        className={styles.header}
        data-menu={group.key === menuOwner}
        onContextMenu={(event) => {
          event.preventDefault();
          onMenu({ group, at: { x: event.clientX, y: event.clientY } });
        }}
      >
        <button
          type="button"
          className={styles.label}
          title={label}
          aria-expanded={!isCollapsed}
          onClick={() => {
            setCollapsed(!isCollapsed);
            // Collapsing also shortens the list again, since its "show less" button may be far down.
            setShowsAll(false);
          }}
        >
          {isCollapsed ? <ChevronRight /> : <GroupIcon />}
          <span>{label}</span>
        </button>
        <MenuButton label="工作空间菜单" onOpen={(at) => onMenu({ group, at })} />
      </div>
      {!isCollapsed && (
        <ul className={styles.tasks}>
          {tasks.map((task) => (
            <TaskRow
              key={task.id}
              task={task}
              isOpen={task.id === openTaskId}
              hasMenu={task.id === menuOwner}
              onMenu={onMenu}
            />
          ))}
        </ul>
      )}
      {!isCollapsed && hidden > 0 && (
        <button type="button" className={styles.toggle} onClick={() => setShowsAll(!showsAll)}>
          {showsAll ? '收起' : `查看更多 (${hidden})`}
        </button>
      )}
    </section>
  );
}
