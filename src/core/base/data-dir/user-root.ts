import { createHash } from 'node:crypto';
import { join } from 'node:path';

/** The name of a user's folder: the same in every run, and safe as a file name whatever the uid holds. */
export function uidToKey(uid: string): string {
  return createHash('sha256').update(uid.trim()).digest('hex').slice(0, 32);
}

export function userDataRoot(dataDir: string, key: string): string {
  return join(dataDir, 'users', key);
}
