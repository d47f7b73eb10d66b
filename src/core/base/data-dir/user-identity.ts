import { join } from 'node:path';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { StateFile } from '../files/state-file.ts';

/** Records who owns a user root, since the folder name is only a hash. */
interface UserIdentity {
  uid: string;
  createdAt: number;
  lastLoginAt: number;
}

const FORMAT = {
  initial: (): UserIdentity => ({ uid: '', createdAt: 0, lastLoginAt: 0 }),
  parse(json: unknown): UserIdentity | undefined {
    const { uid, createdAt, lastLoginAt } = fieldsOf(json);
    const time = (value: unknown) => (typeof value === 'number' ? value : 0);
    return textOf(uid) ? { uid: String(uid), createdAt: time(createdAt), lastLoginAt: time(lastLoginAt) } : undefined;
  },
};

/** Never throws: the file is only used for support. */
export async function writeUserIdentity(userRoot: string, uid: string): Promise<void> {
  const now = Date.now();
  await new StateFile(join(userRoot, 'identity.json'), FORMAT)
    .change(({ createdAt }) => ({ uid, createdAt: createdAt || now, lastLoginAt: now }))
    .catch(() => undefined);
}
