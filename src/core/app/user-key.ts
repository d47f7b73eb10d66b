import { createHash } from 'node:crypto';

/** The name of a user's folder: the same in every run, and safe as a file name whatever the uid holds. */
export function uidToKey(uid: string): string {
  return createHash('sha256').update(uid).digest('hex').slice(0, 32);
}
