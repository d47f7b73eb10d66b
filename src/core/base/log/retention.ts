import type { Dirent } from 'node:fs';
import { readdir, rm, rmdir, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { delay } from '#shared/lib/async';
import { retryBusy } from '../files/busy.ts';
import { logDayKey, logDayStartMs } from './times.ts';

export interface LogRetentionOptions {
  logDir: string;
  now?(): Date;
  /** Removes one file or link. */
  remove?(path: string): Promise<void>;
  /** Days to keep all log files. */
  retentionDays?: number;
  /** Days to keep audit files. */
  auditRetentionDays?: number;
  startupDelayMs?: number;
  onResult?(result: LogRetentionResult, trigger: Trigger): void;
}

export interface LogRetentionResult {
  /** Days older than `retentionDays`. */
  scannedDays: number;
  /** Days that were removed completely. */
  removedDays: number;
  removedEntries: number;
  failedEntries: number;
  /** Days from which at least one entry was removed. */
  purgedDayKeys: string[];
}

export interface LogRetentionScheduler {
  scheduleStartup(): void;
  notifyDayRollover(now?: Date): void;
  /** If a pass is already running, queues another one and returns an empty result. */
  runNow(): Promise<LogRetentionResult>;
  dispose(): void;
}

type Trigger = 'startup' | 'day-rollover' | 'manual';
type DayAction = 'keep' | 'drop-non-audit' | 'drop-all';

const LOG_RETENTION_DAYS = 7;
const AUDIT_RETENTION_DAYS = 90;
const AUDIT_FILE_NAMES = new Set(['audit.log', 'audit.old.log']);
const STARTUP_DELAY_MS = 8000;
const DAY_MS = 24 * 60 * 60 * 1000;
const REMOVE_CONCURRENCY = 3;
// Pause regularly so that a large folder doesn't saturate the disk.
const YIELD_EVERY = 120;
const YIELD_MS = 15;
const BUSY_WAITS_MS = [60, 60];

/** Prunes old logs shortly after startup and when the day changes, one pass at a time. */
export function createLogRetentionScheduler(options: LogRetentionOptions): LogRetentionScheduler {
  let isDisposed = false;
  let timer: NodeJS.Timeout | undefined;
  let running: Promise<void> | undefined;
  let queued: Trigger | undefined;
  let lastDay: string | undefined;

  function schedule(trigger: Trigger, delayMs: number): void {
    if (isDisposed || timer) return;
    timer = setTimeout(() => {
      timer = undefined;
      void run(trigger);
    }, delayMs).unref();
  }

  async function run(trigger: Trigger): Promise<LogRetentionResult> {
    if (isDisposed) return emptyResult();
    if (running) {
      queued = trigger;
      await running;
      return emptyResult();
    }
    const pass = pruneExpiredLogDays(options);
    running = pass.then((result) => options.onResult?.(result, trigger)).catch(() => undefined);
    await running;
    running = undefined;
    const next = queued;
    queued = undefined;
    if (next) schedule(next, 0);
    return pass;
  }

  return {
    scheduleStartup: () => schedule('startup', Math.max(0, options.startupDelayMs ?? STARTUP_DELAY_MS)),
    notifyDayRollover(now = new Date()) {
      const day = logDayKey(now);
      if (isDisposed || day === lastDay) return;
      lastDay = day;
      schedule('day-rollover', 0);
    },
    runNow: () => run('manual'),
    dispose() {
      isDisposed = true;
      clearTimeout(timer);
      queued = undefined;
    },
  };
}

/** Runs one pass. Entries that can't be removed are left for the next one. */
export async function pruneExpiredLogDays(options: LogRetentionOptions): Promise<LogRetentionResult> {
  const { logDir, now = () => new Date(), remove = removeFile } = options;
  const today = now();
  const result = emptyResult();
  const removal = new Removal(remove, result);
  for (const entry of await readdir(logDir, { withFileTypes: true }).catch(() => [])) {
    const action = entry.isDirectory() ? logDayAction(entry.name, today, options) : 'keep';
    if (action === 'keep') continue;
    result.scannedDays += 1;
    const before = result.removedEntries;
    const day = join(logDir, entry.name);
    if (action === 'drop-all') {
      if (await removal.removeTree(day)) result.removedDays += 1;
    } else {
      await removal.removeEntries(day, (name) => !AUDIT_FILE_NAMES.has(name));
      // Succeeds only if the folder has no audit files.
      await rmdir(day).catch(() => undefined);
    }
    if (result.removedEntries > before) result.purgedDayKeys.push(entry.name);
  }
  return result;
}

/**
 * For a user who deletes their data: the logs name their files and quote their answers. The files stay, because programs
 * are writing to them. So does the audit.
 */
export async function emptyLogs(logDir: string): Promise<void> {
  const entries = await readdir(logDir, { withFileTypes: true, recursive: true }).catch(() => []);
  for (const entry of entries) {
    const isLog = entry.isFile() && !AUDIT_FILE_NAMES.has(entry.name);
    if (isLog) await truncate(join(entry.parentPath, entry.name)).catch(() => undefined);
  }
}

export function logDayAction(
  day: string,
  now: Date,
  { retentionDays = LOG_RETENTION_DAYS, auditRetentionDays = AUDIT_RETENTION_DAYS }: Partial<LogRetentionOptions> = {},
): DayAction {
  const start = logDayStartMs(day);
  if (start === undefined) return 'keep';
  const age = (logDayStartMs(logDayKey(now))! - start) / DAY_MS;
  const wholeDays = Math.max(1, Math.trunc(retentionDays));
  if (age < wholeDays) return 'keep';
  return age < Math.max(wholeDays, Math.trunc(auditRetentionDays)) ? 'drop-non-audit' : 'drop-all';
}

/** Removes files with limited concurrency and regular pauses. */
class Removal {
  readonly #remove: (path: string) => Promise<void>;
  readonly #result: LogRetentionResult;
  #seen = 0;

  constructor(remove: (path: string) => Promise<void>, result: LogRetentionResult) {
    this.#remove = remove;
    this.#result = result;
  }

  /** Returns whether the folder was removed completely. */
  async removeTree(folder: string): Promise<boolean> {
    return (await this.removeEntries(folder)) && this.#count(rmdir(folder));
  }

  /** Returns whether all matching entries were removed. */
  async removeEntries(folder: string, isWanted: (name: string) => boolean = () => true): Promise<boolean> {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
    if (!entries) {
      this.#result.failedEntries += 1;
      return false;
    }
    const wanted = entries.filter(({ name }) => isWanted(name));
    // Symlinks to folders count as files here, so their targets are kept.
    const isFolder = (entry: Dirent) => entry.isDirectory();
    let isEmptied = true;
    for (const { name } of wanted.filter(isFolder)) {
      isEmptied = (await this.removeTree(join(folder, name))) && isEmptied;
    }
    const files = wanted.filter((entry) => !isFolder(entry)).values();
    const removeSome = async () => {
      for (const { name } of files) {
        isEmptied = (await this.#count(this.#remove(join(folder, name)))) && isEmptied;
        this.#seen += 1;
        if (this.#seen % YIELD_EVERY === 0) await delay(YIELD_MS);
      }
    };
    await Promise.all(Array.from({ length: REMOVE_CONCURRENCY }, removeSome));
    return isEmptied;
  }

  async #count(removal: Promise<void>): Promise<boolean> {
    const isRemoved = await removal.then(
      () => true,
      () => false,
    );
    this.#result[isRemoved ? 'removedEntries' : 'failedEntries'] += 1;
    return isRemoved;
  }
}

/** A file that no longer exists counts as removed. */
function removeFile(path: string): Promise<void> {
  return retryBusy(() => rm(path, { force: true }), BUSY_WAITS_MS);
}

function emptyResult(): LogRetentionResult {
  return { scannedDays: 0, removedDays: 0, removedEntries: 0, failedEntries: 0, purgedDayKeys: [] };
}
