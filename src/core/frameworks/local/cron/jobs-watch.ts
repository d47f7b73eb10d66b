import { type FSWatcher, watch } from 'node:fs';
import { basename, dirname } from 'node:path';

const QUIET_MS = 300;

/**
 * Tells when the gateway's table of jobs has changed, such as by a task that the agent has made itself. The folder is
 * watched: it exists before the file does, and stays when the file is replaced.
 */
export function watchCronJobs(file: string, onChange: () => void): () => void {
  const name = basename(file);
  let timer: NodeJS.Timeout | undefined;
  let watcher: FSWatcher | undefined;
  const stop = () => {
    clearTimeout(timer);
    watcher?.close();
  };
  watcher = watch(dirname(file), (_event, changed) => {
    if (changed !== null && changed !== name) return;
    clearTimeout(timer);
    timer = setTimeout(onChange, QUIET_MS);
  });
  watcher.on('error', stop);
  return stop;
}
