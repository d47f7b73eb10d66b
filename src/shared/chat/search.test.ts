import { expect, test } from 'vitest';
import { findNamed } from './search.ts';

test.each([
  ['', ['装修方案讨论', '华盛采购合同', '周报']],
  ['华盛采购', ['华盛采购合同', '装修方案讨论']],
  ['方案 华盛', ['装修方案讨论']],
  ['周报 华盛', []],
])('the query %j finds names, and then those that need their project', (query, found) => {
  const items = [{ name: '装修方案讨论', project: '华盛采购' }, { name: '华盛采购合同' }, { name: '周报' }];
  expect(findNamed(items, query, (item) => item).map(({ name }) => name)).toEqual(found);
});
