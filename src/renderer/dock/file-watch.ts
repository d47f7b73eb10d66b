import type { ZarnApi } from '#shared/bridge/contract';

const SYNC_DELAY_MS = 50;
const RETRY_DELAY_MS = 1000;

const watchKey = (path: string) => path.trim().replaceAll('\\', '/').toLowerCase();

/** Keeps the core watching exactly the files that panes show. */
export function createFileWatch(dock: Pick<ZarnApi['dock'], 'watchFiles' | 'onFileChanged'>) {
  const watches = new Set<{ path: string; onChange(path: string): void; isPart: boolean }>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function scheduleSync(delayMs = SYNC_DELAY_MS): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      // The core gets the paths in their own spelling, since the file system may be case-sensitive. It watches only the
      // first ones of a long list, so the latest tabs come first.
      const latestFirst = [...watches].toReversed().toSorted((a, b) => Number(a.isPart) - Number(b.isPart));
      const paths = [...new Set(latestFirst.map(({ path }) => path))];
      // Otherwise a file that was opened just now would never be followed.
      dock.watchFiles({ paths }).catch(() => scheduleSync(RETRY_DELAY_MS));
    }, delayMs);
  }

  dock.onFileChanged((changed) => {
    for (const { path, onChange } of watches) {
      try {
        if (watchKey(path) === watchKey(changed.path)) onChange(changed.path);
      } catch (error) {
        console.error('[file-watch-registry] 监听回调异常:', error);
      }
    }
  });

  /** `isPart` is for a file that is only shown within another one. */
  return function watchArtifactFile(
    path: string,
    onChange: (path: string) => void,
    { isPart = false } = {},
  ): () => void {
    if (!watchKey(path)) return () => undefined;
    const watch = { path, onChange, isPart };
    watches.add(watch);
    scheduleSync();
    return () => {
      if (watches.delete(watch)) scheduleSync();
    };
  };
}
