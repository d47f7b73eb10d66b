/*
 * Checks that a failed sync is repeated. The first call is rejected, and fake timers run through
 * the delays at once, so the second call with the same paths comes without real waiting.
 */
import { expect, test, vi } from 'vitest';
import { createFileWatch } from './file-watch.ts';

test('tells the core again which files are open if it could not be reached', async () => {
  vi.useFakeTimers();
  const watchFiles = vi.fn(async (_request: { paths: string[] }) => undefined);
  watchFiles.mockRejectedValueOnce(new Error('disconnected'));
  const watch = createFileWatch({ watchFiles, onFileChanged: () => () => undefined });
  watch('/a.md', () => undefined);
  await vi.runAllTimersAsync();
  expect(watchFiles.mock.calls).toEqual([[{ paths: ['/a.md'] }], [{ paths: ['/a.md'] }]]);
  vi.useRealTimers();
});
