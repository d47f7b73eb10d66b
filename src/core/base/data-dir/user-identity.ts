import { join } from 'node:path';
import { readTextFile, writeFileAtomic } from '../files/atomic-file.ts';

const USER_IDENTITY_FILE = 'identity.json';

/** Records who owns a user root, since the folder name is only a hash. */
export interface UserIdentity {
  uid: string;
  createdAt: number;
  lastLoginAt: number;
}

export async function readUserIdentity(userRoot: string): Promise<UserIdentity | null> {
  try {
    const text = await readTextFile(join(userRoot, USER_IDENTITY_FILE));
    const { uid, createdAt, lastLoginAt } = JSON.parse(text ?? 'null') as Record<string, unknown>;
    if (typeof uid !== 'string' || !uid.trim()) return null;
    const time = (value: unknown) => (typeof value === 'number' ? value : 0);
    return { uid, createdAt: time(createdAt), lastLoginAt: time(lastLoginAt) };
  } catch {
    return null;
  }
}

/** Never throws: the file is only used for support. */
export async function writeUserIdentity(userRoot: string, uid: string): Promise<void> {
  const now = Date.now();
  const present = await readUserIdentity(userRoot);
  const identity: UserIdentity = { uid, createdAt: present?.createdAt || now, lastLoginAt: now };
  await writeFileAtomic(join(userRoot, USER_IDENTITY_FILE), JSON.stringify(identity, null, 2)).catch(() => undefined);
}
