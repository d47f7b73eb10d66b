import { expect, it, vi } from 'vitest';
import { completeColumns, storableColumns } from './gallery-columns.ts';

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

it('stores only the leading items of a large catalog', () => {
  const column = (count: number) => ({
    columnId: '',
    columnName: '',
    order: 0,
    contents: Array.from({ length: count }, (_, id) => ({ id, text: '字'.repeat(1000) })),
  });
  const small = [column(100)];
  expect(storableColumns(small)).toBe(small);
  const [all, category] = storableColumns([column(3000), column(1)]);
  expect(JSON.stringify(all).length).toBeLessThan(810_000);
  expect([all!.contents[0]!.id, category!.contents.length]).toEqual([0, 1]);
});
