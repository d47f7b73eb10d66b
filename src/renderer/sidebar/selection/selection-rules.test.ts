import { expect, test } from 'vitest';
import { extendSidebarSelection } from './selection-rules.ts';

test.each([
  { selected: 'd', anchor: undefined, target: 'b', result: 'bd' },
  { selected: 'xd', anchor: 'c', target: 'a', result: 'abcd' },
  { selected: '', anchor: 'x', target: 'c', result: 'c' },
  { selected: 'xax', anchor: 'a', target: 'y', result: 'xa' },
])('extending "$selected" from $anchor to $target', ({ selected, anchor, target, result }) => {
  expect([...extendSidebarSelection(selected, ['a', 'b', 'c', 'd'], anchor, target)].join('')).toBe(result);
});
