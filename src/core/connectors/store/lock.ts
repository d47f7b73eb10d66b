import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, link, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { discardPath, removePath } from '#core/base';
import { KeyedQueue } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { refuse } from '../errors.ts';
import { safeAncestors } from '../package/files.ts';
import { isIntegerIn } from '../package/values.ts';

const LOCK_FILE = '.package-v2.lock';
const chains = new KeyedQueue();

/** Runs the action while no other call and no other process changes the store. */
export function locked<T>(root: string, action: () => Promise<T>): Promise<T> {
  return chains.run(root, async () => {
    await safeAncestors(root);
    await mkdir(root, { recursive: true });
    const lock = join(root, LOCK_FILE);
    await acquire(lock);
    try {
      return await action();
    } finally {
      await removePath(lock);
    }
  });
}

/** The lock is linked into place with its content, so a crash can't leave an empty one that nobody may take over. */
async function acquire(lock: string): Promise<void> {
  const temporary = `${lock}.${randomUUID()}.tmp`;
  await writeFile(temporary, JSON.stringify({ pid: process.pid }), { mode: 0o600 });
  try {
    await place(temporary, lock).catch(async () => {
      if (!(await isStale(lock))) refuse('连接器版本仓库正在由其他进程修改，请稍后重试');
      await removePath(lock);
      await place(temporary, lock);
    });
  } finally {
    await discardPath(temporary);
  }
}

/** Throws if something is there. */
async function place(temporary: string, lock: string): Promise<void> {
  await link(temporary, lock).catch((error: unknown) => {
    if (errorCode(error) === 'EEXIST') throw error;
    // An external or a network drive may have no links.
    return copyFile(temporary, lock, constants.COPYFILE_EXCL);
  });
}

async function isStale(lock: string): Promise<boolean> {
  const read = () => readFile(lock, 'utf8').catch(() => '');
  const text = await read();
  const { pid } = fieldsOf(parseJson(text));
  // The chain shows that this process doesn't hold the lock, so its own id was left by an earlier process.
  return isIntegerIn(pid, 1) && (pid === process.pid || isGone(pid)) && text === (await read());
}

function isGone(pid: number): boolean {
  try {
    return !process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) === 'ESRCH';
  }
}
