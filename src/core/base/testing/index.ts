import { lstatSync, renameSync, symlinkSync } from 'node:fs';

export { canMount, mountSilentDrive } from './silent-drive.ts';

/** Makes a file unreadable, as if another program held it. Returns a function that ends this. */
export function holdFile(path: string): () => void {
  const away = `${path}.held`;
  renameSync(path, away);
  // A link to itself can't be opened.
  symlinkSync(path, path);
  return () => {
    if (!lstatSync(path).isSymbolicLink()) throw new Error(`${path} was overwritten`);
    // In one step, because a reader would otherwise find no file for a moment.
    renameSync(away, path);
  };
}
