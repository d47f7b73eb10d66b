import { unwatchFile, watch, watchFile as pollFile } from 'node:fs';
import { basename, dirname } from 'node:path';

const POLL_MS = 1000;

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
  // The folder doesn't tell what changes through a link, or after the folder itself was replaced.
  const onPoll = () => onChange();
  pollFile(file, { interval: POLL_MS, persistent: false }, onPoll);
  const stop = () => {
    watcher.close();
    unwatchFile(file, onPoll);
  };
  watcher.on('error', () => watcher.close());
  return stop;
}
