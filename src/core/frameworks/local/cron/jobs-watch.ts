import { watch } from 'node:fs';
import { basename, dirname } from 'node:path';

const DEBOUNCE_MS = 300;

/**
 * Calls `onChange` when the gateway's jobs file changes, for example when the agent creates a task. Watches the folder,
 * because the file may not exist yet and is replaced on each write.
 */
export function watchCronJobs(file: string, onChange: () => void): () => void {
  const name = basename(file);
  let timer: NodeJS.Timeout | undefined;
  const watcher = watch(dirname(file), (_event, changed) => {
    if (changed !== null && changed !== name) return;
    clearTimeout(timer);
    timer = setTimeout(onChange, DEBOUNCE_MS);
  });
  const stop = () => {
    clearTimeout(timer);
    watcher.close();
  };
  watcher.on('error', stop);
  return stop;
}
