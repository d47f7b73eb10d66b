import { lstatSync, renameSync, symlinkSync, unlinkSync } from 'node:fs';

export { canMount, mountSilentDrive } from './silent-drive.ts';

/** Makes a file unreadable, as if another program held it. Returns a function that ends this. */
export function holdFile(path: string): () => void {
  const away = `${path}.held`;
  renameSync(path, away);
  // A link to itself can't be opened.
  symlinkSync(path, path);
  return () => {
    if (!lstatSync(path).isSymbolicLink()) throw new Error(`${path} was overwritten`);
    unlinkSync(path);
    renameSync(away, path);
  };
}
