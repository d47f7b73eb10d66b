import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * Returns the total size of the files under a folder, skipping symlinks and unreadable or deleted entries.
 * Reads sequentially so that a large folder doesn't saturate the disk.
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
    // Return the partial total.
  }
  return size;
}
