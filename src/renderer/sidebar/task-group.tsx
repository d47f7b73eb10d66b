import { ChevronRight, Clock, Cloud, Folder, FolderX } from 'lucide-react';
import type { MouseEvent } from 'react';
import type { Conversation } from '#shared/chat/chat';
import { useAppStore } from '../store/index.ts';
import { CRON_GROUP_KEY, type SidebarGroup } from '../store/sidebar-groups.ts';
import { type GroupLayout, type GroupView, ROW_HEIGHT, rowsInSpan, type Span } from './list-layout.ts';
import { MenuButton } from './menu-button.tsx';
import type { SidebarTarget } from './sidebar-menu.tsx';
import { TaskRow } from './task-row.tsx';
import styles from './task-group.module.css';

interface TaskGroupProps {
  layout: GroupLayout;
  span: Span;
  isBatch: boolean;
  openTaskId: string | undefined;
  /** The id of the task or group whose menu is open. */
  menuOwner: string | undefined;
  onView(view: GroupView): void;
  onMenu(target: SidebarTarget): void;
  onTaskClick(event: MouseEvent, task: Conversation): void;
}

export function TaskGroup(props: TaskGroupProps) {
  const { layout, span, isBatch, openTaskId, menuOwner, onView, onMenu, onTaskClick } = props;
  const { group, view, tasks, hasToggle, top } = layout;
  const isOrphan = useAppStore((state) => state.workspaceAvailability[group.key]?.missing === true);
  const { start, end } = rowsInSpan(layout, span);
  return (
    <section className={styles.group} style={{ top }} aria-label={group.label}>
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
          title={isOrphan ? `${group.label}（文件夹已不存在）` : group.label}
          aria-expanded={view !== 'collapsed'}
          // Collapsing also shortens the list again, since its "show less" button may be far down.
          onClick={() => isBatch || onView(view === 'collapsed' ? 'preview' : 'collapsed')}
        >
          {view === 'collapsed' ? <ChevronRight /> : <GroupIcon group={group} isOrphan={isOrphan} />}
          <span>{group.label}</span>
        </button>
        <MenuButton label={group.workspace ? '工作空间菜单' : '云电脑菜单'} onOpen={(at) => onMenu({ group, at })} />
      </div>
      <ul className={styles.tasks} style={{ paddingTop: start * ROW_HEIGHT, height: tasks.length * ROW_HEIGHT }}>
        {tasks.slice(start, end).map((task) => (
          <TaskRow
            key={task.id}
            task={task}
            isOpen={task.id === openTaskId}
            isBatch={isBatch}
            hasMenu={task.id === menuOwner}
            onMenu={onMenu}
            onClick={onTaskClick}
          />
        ))}
      </ul>
      {hasToggle && !isBatch && (
        <button
          type="button"
          className={styles.toggle}
          onClick={() => onView(view === 'expanded' ? 'preview' : 'expanded')}
        >
          {view === 'expanded' ? '收起' : `查看更多 (${group.items.length - tasks.length})`}
        </button>
      )}
    </section>
  );
}

function GroupIcon({ group, isOrphan }: { group: SidebarGroup; isOrphan: boolean }) {
  if (!group.workspace) return <Cloud />;
  if (group.key === CRON_GROUP_KEY) return <Clock />;
  return isOrphan ? <FolderX /> : <Folder />;
}
