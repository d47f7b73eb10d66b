import { expect, it } from 'vitest';
import { todosOfCall } from './todo-list.ts';

it('keeps the to-do items that have an id and a content', () => {
  const todos = [
    { id: '1', content: 'a', status: 'done' },
    { id: '2', content: 'b', status: 'in_progress', activeForm: 'doing b' },
    { id: '3' },
    null,
  ];
  expect(todosOfCall({ todos })).toEqual([
    { id: '1', content: 'a', activeForm: 'a', status: 'pending' },
    { id: '2', content: 'b', activeForm: 'doing b', status: 'in_progress' },
  ]);
  expect([undefined, 'cut off', { todos: 'none' }].flatMap(todosOfCall)).toEqual([]);
});
