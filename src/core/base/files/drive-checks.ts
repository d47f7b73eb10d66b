import { stat } from 'node:fs/promises';
import { parse } from 'node:path';
import { KeyedQueue, throwTimeout, withTimeout } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

const TIMEOUT_MS = 2000;
const drives = new KeyedQueue();

/**
 * Looks at one of the user's folders, at one of each drive at a time. Windows needs 20 seconds or more for each path on a
 * network drive that doesn't answer, and a few such calls at once would hold up all other file access. Rejects if the
 * drive takes too long.
 */
export function checkOnDrive<T>(folder: string, check: () => Promise<T>, timeoutMs = TIMEOUT_MS): Promise<T> {
  const checkInTurn = (signal: AbortSignal) =>
    drives.run(parse(folder).root.toLowerCase(), () => {
      signal.throwIfAborted();
      return check();
    });
  return withTimeout(checkInTurn, timeoutMs, throwTimeout(`${folder} can't be checked in time`));
}

/** Returns a function that tells whether a path's drive answers in time. It asks each drive once. */
export function createDriveProbe(): (path: string) => Promise<boolean> {
  const drives = new Map<string, Promise<boolean>>();
  return (path) => {
    const { root } = parse(path);
    const known = drives.get(root);
    if (known) return known;
    const isAnswering = checkOnDrive(root, () => stat(root)).then(
      () => true,
      (error: unknown) => errorCode(error) !== 'TIMEOUT',
    );
    drives.set(root, isAnswering);
    return isAnswering;
  };
}
