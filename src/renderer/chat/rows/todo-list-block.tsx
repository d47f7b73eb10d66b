import { ListTodo } from 'lucide-react';
import type { TodoItem } from '#shared/chat/chat';
import styles from './todo-list-block.module.css';

const MARKS: Record<TodoItem['status'], { mark: string; label: string }> = {
  completed: { mark: '✓', label: '已完成' },
  in_progress: { mark: '⏳', label: '进行中' },
  pending: { mark: '○', label: '未开始' },
};

interface TodoListBlockProps {
  todos: readonly TodoItem[];
  /** Whether the agent is still working on them. */
  isActive: boolean;
  /** An empty title hides the heading. */
  title?: string;
  variant?: 'inline' | 'panel';
}

/** The agent's todo list and its progress. */
export function TodoListBlock({ todos, isActive, title = '任务清单', variant = 'inline' }: TodoListBlockProps) {
  if (todos.length === 0) return null;
  const doneCount = todos.filter(({ status }) => status === 'completed').length;
  return (
    <div className={styles.todos} data-variant={variant} data-testid="chat-todos">
      {title && (
        <div className={styles.title}>
          <ListTodo />
          {title}
          <span className={styles.count}>{`${doneCount} / ${todos.length}`}</span>
        </div>
      )}
      <ul className={styles.items}>
        {todos.map(({ id, content, activeForm, status: planned }) => {
          const status = planned === 'in_progress' && !isActive ? 'pending' : planned;
          return (
            <li key={id} className={styles.item} data-status={status}>
              <span className={styles.mark} role="img" aria-label={MARKS[status].label}>
                {MARKS[status].mark}
              </span>
              <span>
                {content}
                {status === 'in_progress' && activeForm && activeForm !== content && (
                  <small className={styles.note}>{activeForm}</small>
                )}
              </span>
            </li>
          );
        })}
      </ul>
    </div>
  );
}
