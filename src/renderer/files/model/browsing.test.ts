/*
 * Runs the browsing state against a fake drive that serves 250 names in pages of 100, and watches
 * how many rows each state change leaves visible.
 */
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { createBrowsing } from './browsing.ts';

test('a refresh keeps the length of a list that was scrolled, until the new one is there', async () => {
  const names = Array.from({ length: 250 }, (_, number) => `${number}.txt`);
  const cloudFiles = {
    async list(folderId: string, cursor = '0') {
      const start = Number(cursor);
      const entries = names
        .slice(start, start + 100)
        .map((name) => ({ id: name, name, isFolder: false, size: 1, modifiedAt: null }));
      // The third page starts at 200, and 300 is past the end, so its cursor is null.
      return { ok: true, folderId, entries, nextCursor: start + 100 < names.length ? String(start + 100) : null };
    },
    // A failed usage request must not disturb the list.
    space: () => Promise.reject(new Error('offline')),
  };
  const browsing = createBrowsing({ cloudFiles } as unknown as ZarnApi, () => {});
  const state = browsing.useBrowsing.getState;
  const rows = () => state().result?.entries.length;
  browsing.refreshCloud();
  await expect.poll(() => state().isLoading).toBe(false);
  expect(rows()).toBe(100);
  await browsing.loadMore();
  await browsing.loadMore();

  // One name fewer makes the new list distinguishable from the old.
  names.pop();
  const seen = new Set<number | undefined>();
  browsing.useBrowsing.subscribe(() => seen.add(rows()));
  browsing.refreshCloud();
  await expect.poll(() => state().isLoading).toBe(false);
  // Showing pages as they arrive would add 100 or 200 here.
  expect([...seen]).toEqual([250, 249]);
});
