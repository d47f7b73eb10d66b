import { memo } from 'react';
import { Link } from 'react-router-dom';
import type { Conversation } from '#shared/chat/chat';
import { useAppStore } from '../store/index.ts';
import { MenuButton } from './menu-button.tsx';
import type { SidebarTarget } from './sidebar-menu.tsx';
import { type TaskMark, taskMark } from './task-mark.ts';
import styles from './task-row.module.css';

interface TaskRowProps {
  task: Conversation;
  isOpen: boolean;
  /** Keeps the row highlighted while its menu is open. */
  hasMenu: boolean;
  onMenu(target: SidebarTarget): void;
}

export const TaskRow = memo(function TaskRow({ task, isOpen, hasMenu, onMenu }: TaskRowProps) {
  const mark = useAppStore((state) => taskMark(task, state.runs[task.id]));
  return (
    <li
      className={styles.row}
      data-open={isOpen}
      data-menu={hasMenu}
      data-testid={`task-${task.id}`}
      onContextMenu={(event) => {
        event.preventDefault();
        onMenu({ task, at: { x: event.clientX, y: event.clientY } });
      }}
    >
      <Link
        className={styles.link}
        to={`/chat/${task.id}`}
        title={task.title}
        aria-current={isOpen ? 'page' : undefined}
      >
        {task.title}
      </Link>
      {mark && <Mark mark={mark} />}
      <MenuButton label="任务菜单" onOpen={(at) => onMenu({ task, at })} />
    </li>
  );
});

const MARK_TEXTS: Record<TaskMark, string> = {
  waiting: '待确认',
  running: '运行中',
  failed: '执行失败',
  unread: '未读',
};

function Mark({ mark }: { mark: TaskMark }) {
  const text = MARK_TEXTS[mark];
  return (
    <span className={`${styles.mark} ${styles[mark]}`} title={text} role="img" aria-label={text}>
      {mark === 'waiting' && text}
    </span>
  );
}
