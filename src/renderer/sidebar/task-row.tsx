import { type MouseEvent, memo } from 'react';
import { Link } from 'react-router-dom';
import type { Conversation } from '#shared/chat/chat';
import { isCloudMainTopicConversation } from '#shared/chat/conversation-ids';
import { useAppStore } from '../store/index.ts';
import { MenuButton } from './menu-button.tsx';
import { isSelectable } from './selection/selection-rules.ts';
import { toggleBatchConversation, useSelection } from './selection/selection-store.ts';
import type { SidebarTarget } from './sidebar-menu.tsx';
import { type TaskMark, taskMark } from './task-mark.ts';
import styles from './task-row.module.css';

interface TaskRowProps {
  task: Conversation;
  isOpen: boolean;
  /** Keeps the row highlighted while its menu is open. */
  hasMenu: boolean;
  /** Shows a check box instead of the link. */
  isBatch: boolean;
  onMenu(target: SidebarTarget): void;
  onClick(event: MouseEvent, task: Conversation): void;
}

export const TaskRow = memo(function TaskRow({ task, isOpen, hasMenu, isBatch, onMenu, onClick }: TaskRowProps) {
  const mark = useAppStore((state) => taskMark(task, state.runs[task.id]));
  const canSelect = useAppStore((state) => isSelectable(task, state.runs[task.id]));
  const isSelected = useSelection((state) => state.selectedIds.has(task.id)) && canSelect;
  const isMainTopic = isCloudMainTopicConversation(task);
  return (
    <li
      className={styles.row}
      data-open={isOpen}
      data-menu={hasMenu}
      data-selected={isSelected}
      data-testid={`task-${task.id}`}
      onContextMenu={(event) => {
        event.preventDefault();
        if (!isMainTopic) onMenu({ task, at: { x: event.clientX, y: event.clientY } });
      }}
    >
      {isBatch ? (
        <label className={styles.link} title={task.title}>
          <input
            type="checkbox"
            checked={isSelected}
            disabled={!canSelect}
            onChange={() => toggleBatchConversation(task)}
          />
          {task.title}
        </label>
      ) : (
        <Link
          className={styles.link}
          to={`/chat/${task.id}`}
          title={task.title}
          aria-current={isOpen ? 'page' : undefined}
          aria-description={mark && MARK_TEXTS[mark]}
          onClick={(event) => onClick(event, task)}
        >
          {task.title}
        </Link>
      )}
      {mark && <Mark mark={mark} />}
      {!isMainTopic && <MenuButton label="任务菜单" onOpen={(at) => onMenu({ task, at })} />}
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
