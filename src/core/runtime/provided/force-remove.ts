import { chmod, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

/** Removes a folder whose files may be marked as read-only. */
export async function forceRemoveDir(folder: string): Promise<void> {
  const remove = () => rm(folder, { recursive: true, force: true, maxRetries: 5 });
  await remove().catch(async () => {
    await chmodTreeWritable(folder);
    await remove();
  });
}

/** Goes as far as it can: what stays as it was shows when the folder is removed. */
async function chmodTreeWritable(folder: string): Promise<void> {
  await chmod(folder, 0o700).catch(() => undefined);
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await chmodTreeWritable(path);
    else if (!entry.isSymbolicLink()) await chmod(path, 0o600).catch(() => undefined);
  }
}
