/*
 * Runs the data directory code against real files in a temporary folder made anew for each test.
 * The tests cover choosing between the old and new directory, renaming runtime folders, handing
 * single-user data to an account and updating the identity file. Since laid files contain their
 * original path, a test can tell a moved file from one that was already there.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { migrateBrandedDataDirectories } from './branded-rename.ts';
import { MultiUserMigration } from './multi-user-migration.ts';
import { DATA_DIR_NAME, LEGACY_DATA_DIR_NAME, createPrivateDir, resolveDataDir } from './resolve.ts';
import { writeUserIdentity } from './user-identity.ts';
import { uidToKey, userDataRoot } from './user-root.ts';

let dir: string;

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'data-dir-'));
});

afterEach(() => rmSync(dir, { recursive: true }));

/** Each file contains its own path. */
function lay(...files: string[]): void {
  for (const file of files) {
    mkdirSync(dirname(join(dir, file)), { recursive: true });
    writeFileSync(join(dir, file), file);
  }
}

const read = (file: string) => readFileSync(join(dir, file), 'utf8');

describe('the data directory', () => {
  const OLD = LEGACY_DATA_DIR_NAME;
  const NEW = DATA_DIR_NAME;
  // Strips the temporary folder and the separator, leaving just the directory name.
  const resolve = () => resolveDataDir(dir).slice(dir.length + 1);

  test('is returned even if it does not exist yet', () => {
    expect(resolve()).toBe(NEW);
    expect(readdirSync(dir)).toEqual([]);
  });

  test('is migrated from an earlier version as a whole', () => {
    lay(`${OLD}/users/a/x`);
    expect(resolve()).toBe(NEW);
    // The content still names the old path, so the file was moved, not created anew.
    expect(read(`${NEW}/users/a/x`)).toBe(`${OLD}/users/a/x`);
    expect(readdirSync(dir)).toEqual([NEW]);
  });

  test('gains missing entries from the old directory and keeps its own', () => {
    lay(`${OLD}/users/a`, `${OLD}/prefs.json`, `${OLD}/only-old`, `${NEW}/prefs.json`);
    expect(resolve()).toBe(NEW);
    expect(readdirSync(join(dir, NEW)).sort()).toEqual(['only-old', 'prefs.json', 'users']);
    // Both directories had this file, and the new one's content wins.
    expect(read(`${NEW}/prefs.json`)).toBe(`${NEW}/prefs.json`);
    expect(readdirSync(dir)).toEqual([NEW]);
  });

  test('leaves the old one untouched when both have users', () => {
    // Merging would mix two sets of users, so even only-old stays where it is.
    lay(`${OLD}/users/a`, `${OLD}/only-old`, `${NEW}/users/b`);
    const report = vi.fn();
    expect(resolveDataDir(dir, report)).toBe(join(dir, NEW));
    expect(readdirSync(join(dir, OLD)).sort()).toEqual(['only-old', 'users']);
    expect(report).toHaveBeenCalledWith(`新旧数据目录均含 users/，旧目录保留待人工核对：${join(dir, OLD)}`);
  });

  test('remains the old one, intact, when its users cannot be moved', () => {
    lay(`${OLD}/users/a`, `${OLD}/secrets`);
    // Moving a folder into a regular file always fails.
    writeFileSync(join(dir, NEW), '');
    expect(resolve()).toBe(OLD);
    expect(readdirSync(join(dir, OLD)).sort()).toEqual(['secrets', 'users']);
    // With the obstacle gone, the next call completes the move.
    rmSync(join(dir, NEW));
    expect(resolve()).toBe(NEW);
  });
});

test.runIf(process.platform === 'linux').each([false, true])(
  'other users of the computer cannot read the data directory (exists already: %s)',
  (exists) => {
    // The parent folder is missing in the first case, so it has to be created too.
    const dataDir = join(dir, 'config/data');
    if (exists) mkdirSync(dataDir, { recursive: true, mode: 0o755 });
    createPrivateDir(dataDir, () => {});
    expect(statSync(dataDir).mode & 0o777).toBe(0o700);
  },
);

test('renames legacy runtime folders in every location', async () => {
  lay('dovrin/x', 'users/a/dovrin/x', 'users/b/dovrin/x', 'users/b/rezuvevoviz/x', 'logs/2024-03-07/dovrin/x');
  // Neither may be renamed: logs/other is not a day folder, and elsewhere can be reached only
  // through the link in users.
  lay('logs/other/dovrin/x', 'elsewhere/dovrin/x');
  symlinkSync(join(dir, 'elsewhere'), join(dir, 'users', 'link'));
  const { moved, skipped } = await migrateBrandedDataDirectories(dir);
  // Results follow the search order: the data directory, its users, then the days.
  expect(moved).toEqual(['', 'users/a', 'logs/2024-03-07'].map((folder) => join(dir, folder, 'rezuvevoviz')));
  expect(skipped).toEqual([
    { oldPath: join(dir, 'users/b/dovrin'), newPath: join(dir, 'users/b/rezuvevoviz'), reason: 'conflict' },
  ]);
  expect(existsSync(join(dir, 'elsewhere/dovrin'))).toBe(true);
});

test('migrates single-user data to the first account, once', async () => {
  const log = { info: vi.fn(), warn: vi.fn() };
  const migration = new MultiUserMigration(dir, log);
  const root = (uid: string) => userDataRoot(dir, uidToKey(uid)).slice(dir.length + 1);
  // The account already has an ostrum folder, which makes that entry a conflict.
  lay('workspaces.json', 'ostrum/memory', `${root('first')}/ostrum/newer`, 'ui-prefs.json');
  writeFileSync(join(dir, 'migrations.json'), '{"other": 1}');

  // A blank uid must not use up the single migration, so no record is written.
  await migration.runOnce('  ');
  expect(JSON.parse(read('migrations.json'))).toEqual({ other: 1 });
  await migration.runOnce('first');
  expect(read(`${root('first')}/workspaces.json`)).toBe('workspaces.json');
  expect(JSON.parse(read('migrations.json'))).toEqual({
    other: 1,
    multiUserV1: { at: expect.any(Number), outcome: 'assigned' },
  });
  expect(log.warn).toHaveBeenLastCalledWith('[migration] 目标已存在，跳过（保留源目录）: ostrum');

  // Added after the migration is recorded, so the second account must not receive it.
  lay('downloads/x');
  await migration.runOnce('second');
  // ostrum remains because of the conflict, and ui-prefs.json is not moved to an account.
  expect(readdirSync(dir).sort()).toEqual(['downloads', 'migrations.json', 'ostrum', 'ui-prefs.json', 'users']);
});

test('the identity file keeps the creation time and updates the last login time', async () => {
  const root = join(dir, 'users', 'a');
  // Just the date is faked; timers stay real for the asynchronous file work.
  vi.useFakeTimers({ toFake: ['Date'], now: 1000 });
  await writeUserIdentity(root, ' u1 ');
  vi.setSystemTime(2000);
  await writeUserIdentity(root, ' u1 ');
  vi.useRealTimers();
  // The uid is stored with its spaces, and the second write changes the login time alone.
  expect(JSON.parse(read('users/a/identity.json'))).toEqual({ uid: ' u1 ', createdAt: 1000, lastLoginAt: 2000 });
});
