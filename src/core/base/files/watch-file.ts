import { watch } from 'node:fs';
import { basename, dirname } from 'node:path';

/**
 * Calls `onChange` whenever the file may have changed. Watches the folder, because the file may not exist yet and may be
 * replaced on each write. It must be a folder of the application, as Windows can't move a watched one. Throws if the folder
 * can't be watched.
 */
export function watchFile(file: string, onChange: () => void): () => void {
  const name = basename(file);
  const watcher = watch(dirname(file), (_event, changed) => {
    if (changed === null || changed === name) onChange();
  });
  const stop = () => watcher.close();
  watcher.on('error', stop);
  return stop;
}
