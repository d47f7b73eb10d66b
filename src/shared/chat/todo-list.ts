import type { TodoItem } from './chat.ts';

/** The tool that updates the agent's to-do list. Each call passes the whole list. */
export const TODO_TOOL = 'update_todos';

/** Extracts the to-do items from the arguments of a `TODO_TOOL` call. */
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

export function isTodoToolName(name: string): boolean {
  return name === TODO_TOOL || /^todo_(?:create|insert|complete|remove|modify|list|get|write)$/.test(name);
}
