import { expect, it, vi } from 'vitest';
import { completeColumns } from './gallery-columns.ts';

it('stops at a repeated slice, and keeps the first items of a column that fails', async () => {
  const columns = ['repeats', 'fails'].map((columnId) => ({
    columnId,
    columnName: '',
    order: 0,
    contents: [{ id: 'a' }],
  }));
  const query = vi.fn(async ({ columnId }: { columnId: string }) => {
    if (columnId === 'fails') throw new Error('HTTP 404');
    return { contents: [{ id: 'b' }, { id: 'a' }], hasMore: true };
  });
  const page = await completeColumns({ pageId: 'p', pageName: '', columns }, query);
  expect(page.columns.map(({ contents }) => contents.map(({ id }) => id))).toEqual([['a', 'b'], ['a']]);
  expect(query).toHaveBeenCalledTimes(3);
});
