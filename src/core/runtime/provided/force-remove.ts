import { chmod, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removePath } from '#core/base';

/** Removes a directory even if it contains read-only files. */
export async function forceRemoveDir(folder: string): Promise<void> {
  await removePath(folder).catch(async () => {
    await chmodTreeWritable(folder);
    await removePath(folder);
  });
}

/** Best effort: anything still read-only makes the removal fail afterwards. */
async function chmodTreeWritable(folder: string): Promise<void> {
  await chmod(folder, 0o700).catch(() => undefined);
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await chmodTreeWritable(path);
    else if (!entry.isSymbolicLink()) await chmod(path, 0o600).catch(() => undefined);
  }
}
