import { expect, it, vi } from 'vitest';
import type { GalleryPage } from '#shared/skills/market';
import { completeColumns, storableColumns } from './gallery-columns.ts';

const column = (columnId: string, ...ids: string[]) => ({
  columnId,
  columnName: '',
  order: 0,
  contents: ids.map((id) => ({ id })),
});
const idsOf = ({ columns }: GalleryPage<{ id: string }>) => columns.map(({ contents }) => contents.map(({ id }) => id));

it('stops at a repeated slice', async () => {
  const query = vi.fn(async () => ({ contents: [{ id: 'b' }, { id: 'a' }], hasMore: true }));
  const { page, error } = await completeColumns({ pageId: 'p', pageName: '', columns: [column('c', 'a')] }, query);
  expect([idsOf(page), error]).toEqual([[['a', 'b']], undefined]);
  expect(query).toHaveBeenCalledTimes(2);
});

it('keeps the known items of a column whose refresh fails half-way', async () => {
  const query = async ({ columnId, start }: { columnId: string; start: number }) => {
    if (columnId === 'fails' && start > 0) throw new Error('HTTP 502');
    return { contents: [{ id: 'first' }, { id: 'new' }], hasMore: columnId === 'fails' };
  };
  const known = [column('fails', 'first', 'late'), column('whole', 'first', 'removed')];
  const columns = [column('fails', 'first'), column('whole', 'first')];
  const { page, error } = await completeColumns({ pageId: 'p', pageName: '', columns }, query, known);
  expect(idsOf(page)).toEqual([
    ['first', 'new', 'late'],
    ['first', 'new'],
  ]);
  expect(error).toMatchObject({ message: 'HTTP 502' });
});

it('stores only the leading items of a large catalog', () => {
  const columnOf = (count: number) => ({
    columnId: '',
    columnName: '',
    order: 0,
    contents: Array.from({ length: count }, (_, id) => ({ id, text: '字'.repeat(1000) })),
  });
  const small = [columnOf(100)];
  expect(storableColumns(small)).toBe(small);
  const [all, category] = storableColumns([columnOf(3000), columnOf(1)]);
  expect(JSON.stringify(all).length).toBeLessThan(810_000);
  expect([all!.contents[0]!.id, category!.contents.length]).toEqual([0, 1]);
});
