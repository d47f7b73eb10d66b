import type { TodoItem } from './chat.ts';

/** The tool through which the agent keeps its to-do list; each call gives the whole list. */
export const TODO_TOOL = 'update_todos';

/** The items that the arguments of such a call hold. */
export function todosOfCall(args: unknown): TodoItem[] {
  const { todos } = (args ?? {}) as { todos?: unknown };
  if (!Array.isArray(todos)) return [];
  return todos.flatMap((item: Partial<Record<keyof TodoItem, unknown>> | null): TodoItem[] => {
    if (!item?.id || !item.content) return [];
    const content = String(item.content);
    const status = item.status === 'completed' || item.status === 'in_progress' ? item.status : 'pending';
    return [{ id: String(item.id), content, activeForm: item.activeForm ? String(item.activeForm) : content, status }];
  });
}
