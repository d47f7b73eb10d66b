import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * The bytes in a folder and all below it, links aside. What can't be read, or goes meanwhile, counts nothing.
 * One file after the other, so that a large folder leaves the disk to others.
 */
export async function directorySize(folder: string): Promise<number> {
  let size = 0;
  try {
    for await (const entry of await opendir(folder)) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) size += await directorySize(path);
      else if (entry.isFile())
        size += await lstat(path).then(
          (file) => file.size,
          () => 0,
        );
    }
  } catch {
    // What was counted so far stands.
  }
  return size;
}
