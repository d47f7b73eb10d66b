import { Circle, CircleCheck, CircleDot, ListTodo, type LucideIcon } from 'lucide-react';
import type { TodoItem } from '#shared/chat/chat';
import styles from './todo-list-block.module.css';

const MARKS: Record<TodoItem['status'], { Icon: LucideIcon; label: string }> = {
  completed: { Icon: CircleCheck, label: '已完成' },
  in_progress: { Icon: CircleDot, label: '进行中' },
  pending: { Icon: Circle, label: '未开始' },
};

/** The agent's todo list and its progress. */
export function TodoListBlock({ todos }: { todos: readonly TodoItem[] }) {
  const doneCount = todos.filter(({ status }) => status === 'completed').length;
  return (
    <section className={styles.todos} aria-label="任务清单" data-testid="chat-todos">
      <h5 className={styles.title}>
        <ListTodo />
        任务清单
        <span className={styles.count}>{`${doneCount} / ${todos.length}`}</span>
      </h5>
      <ul className={styles.items}>
        {todos.map(({ id, content, activeForm, status }) => {
          const { Icon, label } = MARKS[status];
          return (
            <li key={id} className={styles.item} data-status={status}>
              <Icon aria-label={label} />
              <span>
                {content}
                {status === 'in_progress' && activeForm !== content && (
                  <small className={styles.note}>{activeForm}</small>
                )}
              </span>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
