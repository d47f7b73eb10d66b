import { createHash } from 'node:crypto';
import { join } from 'node:path';

/** Returns the name of a user's folder: stable across runs and a safe file name for any uid. */
export function uidToKey(uid: string): string {
  return createHash('sha256').update(uid.trim()).digest('hex').slice(0, 32);
}

export function userDataRoot(dataDir: string, key: string): string {
  return join(dataDir, 'users', key);
}
