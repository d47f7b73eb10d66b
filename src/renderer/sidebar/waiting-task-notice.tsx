import { type MouseEvent, useEffectEvent, useLayoutEffect } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { Conversation } from '#shared/chat/chat';
import { useAppStore } from '../store/index.ts';
import { type GroupLayout, isOutOfSight, type Span } from './list-layout.ts';
import { tasksWaitingElsewhere } from './task-mark.ts';
import rowStyles from './task-row.module.css';
import styles from './waiting-task-notice.module.css';

interface WaitingTaskNoticeProps {
  layouts: GroupLayout[];
  /** The part of the list that is on screen. */
  visible: Span;
  onTaskClick(event: MouseEvent, task: Conversation): void;
  /** The notice has just taken its room from the list. */
  onAppear(): void;
}

/** Leads to a task that waits for the user while its row, which says so, is out of sight. */
export function WaitingTaskNotice({ layouts, visible, onTaskClick, onAppear }: WaitingTaskNoticeProps) {
  const waiting = useAppStore(useShallow(tasksWaitingElsewhere));
  const [task, ...others] = waiting.filter(({ id }) => isOutOfSight(layouts, id, visible));
  const isShown = task !== undefined;
  const appear = useEffectEvent(onAppear);
  useLayoutEffect(() => {
    if (isShown) appear();
  }, [isShown]);
  if (!task) return null;
  return (
    <button type="button" className={styles.notice} title={task.title} onClick={(event) => onTaskClick(event, task)}>
      <span>{task.title}</span>
      <span className={rowStyles.waiting}>{others.length > 0 ? `${others.length + 1} 个待确认` : '待确认'}</span>
    </button>
  );
}
