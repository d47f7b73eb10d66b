import { randomUUID } from 'node:crypto';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Moves a file into the desktop's trash folder, with the record that lets the user restore it. */
export async function moveToTrash(trash: string, path: string): Promise<void> {
  for (const folder of ['files', 'info']) await mkdir(join(trash, folder), { recursive: true, mode: 0o700 });
  const name = randomUUID();
  const record = join(trash, 'info', `${name}.trashinfo`);
  const origin = path.split('/').map(encodeURIComponent).join('/');
  const localTime = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  await writeFile(record, `[Trash Info]\nPath=${origin}\nDeletionDate=${localTime}\n`);
  try {
    await rename(path, join(trash, 'files', name));
  } catch (error) {
    await rm(record, { force: true });
    throw error;
  }
}
