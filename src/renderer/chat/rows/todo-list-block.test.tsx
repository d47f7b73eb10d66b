import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import type { TodoItem } from '#shared/chat/chat';
import { TodoListBlock } from './todo-list-block.tsx';

test('a plan says what is being done only while the agent works', () => {
  const todos: TodoItem[] = [{ id: '1', content: '写第二章', activeForm: '正在写第二章', status: 'in_progress' }];
  expect(renderToStaticMarkup(<TodoListBlock todos={todos} isActive />)).toContain('正在写第二章');
  const ended = renderToStaticMarkup(<TodoListBlock todos={todos} isActive={false} />);
  expect(ended).toContain('未开始');
  expect(ended).not.toContain('正在');
});
