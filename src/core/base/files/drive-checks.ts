import { readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { parse } from 'node:path';
import { KeyedQueue, throwTimeout, withTimeout } from '#shared/lib/async';

export const DRIVE_NOT_ANSWERING = '磁盘没有响应，请检查网络连接后重试';

/** How long a check in the background waits. */
const TIMEOUT_MS = 2000;
/** How long the user waits, because a sleeping disk needs some seconds. */
const WAKE_TIMEOUT_MS = 10_000;
/** How long an answer holds for the whole drive, so that thousands of files on it cost little more than one. */
const ANSWER_MS = 1000;
/** Node has four threads for all file access. Whatever happens to the drives, one is left for everything else. */
const MAX_ASKED = 3;

interface Answer {
  isSoon: Promise<boolean>;
  /** Rejects if there is none. */
  atLast: Promise<void>;
}

const answers = new Map<string, Answer>();
/** What still waits for a drive. */
const asked = new Map<string, Promise<void>>();
const folderChecks = new KeyedQueue();
let mountPoints: string[] = [];
let mountsReadAt = -Infinity;

/**
 * Rejects with a user-facing error if a path's drive doesn't answer. Await it before the first access to one of the
 * user's folders: Windows needs 20 seconds or more for each path on a network drive that is gone, and a few such calls
 * at once would hold up all other file access. Only one call waits for such a drive, and all others fail with it.
 */
export function requireDrive(path: string): Promise<void> {
  return answerOf(path).atLast;
}

/** Waits less than `requireDrive`, for what the user doesn't wait for or can do without. */
export function isDriveAnswering(path: string): Promise<boolean> {
  return answerOf(path).isSoon;
}

/** Whether a file thread is waiting for the path's drive, or without a path, for any drive. */
export function isWaitingForDrive(path?: string): boolean {
  return path === undefined ? asked.size > 0 : asked.has(driveOf(path));
}

/**
 * Looks at one of the user's folders, at one of each drive at a time, because a folder can also be a link to a drive that
 * doesn't answer. Rejects if that takes too long.
 */
export function checkOnDrive<T>(folder: string, check: () => Promise<T>, timeoutMs = TIMEOUT_MS): Promise<T> {
  const giveUp = throwTimeout(`${folder} can't be checked in time`);
  const checkInTurn = async (signal: AbortSignal) => {
    if (!(await isDriveAnswering(folder))) return giveUp();
    return folderChecks.run(driveOf(folder), () => {
      signal.throwIfAborted();
      return check();
    });
  };
  return withTimeout(checkInTurn, timeoutMs, giveUp);
}

function answerOf(path: string): Answer {
  const drive = driveOf(path);
  const known = answers.get(drive);
  if (known) return known;
  const access = ask(drive);
  const answer = {
    isSoon: withTimeout(
      access.then(() => true),
      TIMEOUT_MS,
      () => false,
    ),
    atLast: withTimeout(access, WAKE_TIMEOUT_MS, throwTimeout(DRIVE_NOT_ANSWERING)),
  };
  // Perhaps nobody waits that long.
  answer.atLast.catch(() => undefined);
  answers.set(drive, answer);
  void access.then(() => setTimeout(() => answers.delete(drive), ANSWER_MS).unref());
  return answer;
}

/** Never rejects, because an error is an answer too. */
async function ask(drive: string): Promise<void> {
  while (asked.size >= MAX_ASKED) await Promise.race(asked.values());
  const access = stat(drive).then(
    () => undefined,
    () => undefined,
  );
  asked.set(drive, access);
  await access;
  asked.delete(drive);
}

/** Returns the drive or network share, or on Linux the mount point. */
function driveOf(path: string): string {
  if (process.platform !== 'linux') return parse(path).root.toLowerCase();
  if (performance.now() - mountsReadAt > ANSWER_MS) {
    mountPoints = readMountPoints();
    mountsReadAt = performance.now();
  }
  const folder = `${path}/`;
  return mountPoints.find((point) => folder.startsWith(point)) ?? '/';
}

/** Each ends with a slash. The longest come first, so that the first that contains a path is its own. */
function readMountPoints(): string[] {
  const points = readFileSync('/proc/self/mounts', 'utf8')
    .split('\n')
    .flatMap((line) => line.split(' ')[1] ?? [])
    .map((point) => point.replaceAll(/\\(\d{3})/g, (_, code: string) => String.fromCharCode(parseInt(code, 8))));
  return points.map((point) => (point === '/' ? point : `${point}/`)).sort((a, b) => b.length - a.length);
}
