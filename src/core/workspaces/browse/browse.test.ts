/*
 * Checks folder listing, search, discovery of new files, local disk access, file watching, sharing
 * and path rules, mostly against real files in a temporary folder. `root` is the workspace and
 * lies inside `home`, so a test can put files and link targets just outside the workspace. Both
 * are assigned before each test, so they can be used only inside test bodies and helpers called
 * from there. The watcher tests go through `watchFiles`, whose `changed` array records the
 * notifications in order. What arrives through timers or another process is polled for instead of
 * being expected at once.
 */
import { chmod, mkdir, mkdtemp, readFile, rename, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import systemPath, { join, win32 } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { checkOnDrive } from '#core/base';
import { delay } from '#shared/lib/async';
import { noteChosenPath } from '#shell';
import { FolderRules } from '../paths.ts';
import { type FileWatchDeps, FileWatchService } from './file-watch.ts';
import { withoutLink } from './folder-page.ts';
import { LocalDisk } from './local-disk.ts';
import { findNewFiles } from './new-files.ts';
import { listCloudSandboxArtifacts } from './sandbox-artifacts.ts';
import { searchWorkspaceFiles } from './search.ts';
import { ShareService, anchorFor, pickShareablePaths } from './share.ts';
import { listWorkspaceDirectory } from './workspace-directory.ts';

const folders = new FolderRules(systemPath);
let home: string;
let root: string;

/**
 * `join` resolves the trailing `..` as text, which gives the parent folder, so `b/x` first creates
 * `b`. Writing to an existing file keeps its inode, unlike the replacement by `rename` in a
 * watcher test below.
 */
const put = async (path: string, text = 'x') => {
  await mkdir(join(root, path, '..'), { recursive: true });
  await writeFile(join(root, path), text);
};

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'browse-'));
  root = join(home, 'workspace');
  await mkdir(root);
});
afterEach(() => rm(home, { recursive: true, force: true }));

test('lists a folder in pages, folders first and in natural order', async () => {
  for (const name of ['报告10.txt', '报告9.txt', 'b/x', 'a/x', '.env', '~$draft.docx', 'node_modules/x'])
    await put(name);
  // Four of the seven names are shown: `.env`, `~$draft.docx` and `node_modules` are left out. A
  // limit of 3 therefore ends before the last entry, and `nextOffset` is 0 + 3.
  const first = await listWorkspaceDirectory(folders, root, '.', { limit: 3 });
  expect(first).toMatchObject({ ok: true, nextOffset: 3, truncated: true });
  // The offset 3.7 is floored to 3 and the limit 9999 is cut to 500, so this page holds just the
  // fourth entry. `/` stands for the workspace itself here, not for the root of the disk.
  const rest = await listWorkspaceDirectory(folders, root, '/', { offset: 3.7, limit: 9999 });
  const names = [first, rest].flatMap((page) => (page.ok ? page.entries.map(({ relativePath }) => relativePath) : []));
  expect(names).toEqual(['a', 'b', '报告9.txt', '报告10.txt']);
  expect(rest).toMatchObject({ entries: [{ size: 1, modifiedAt: expect.stringMatching(/Z$/) }] });
  expect(await listWorkspaceDirectory(folders, root, 'a\\')).toEqual({ ok: false, error: '路径无效' });
});

test('finds new files, also copies that keep the time of the original, but none of tools', async () => {
  await put('旧.txt');
  // One millisecond after the birth of the old file, so that this file falls before the limit.
  const since = (await stat(join(root, '旧.txt'))).birthtimeMs + 1;
  // The clock for files may stand still for some milliseconds.
  await delay(30);
  for (const name of [
    '合同.docx',
    '按部门/销售部.xlsx',
    '订单.bak',
    'node_modules/a.js',
    '.cache/a',
    '~$合同.docx',
    'a.tmp',
    '合同.docx.bak',
  ])
    await put(name);
  // A copy can keep the modification time of its original. With that time set to 1970 the file
  // must still be found, so the modification time alone can't decide what is new.
  await utimes(join(root, '合同.docx'), new Date(0), new Date(0));
  const found = await findNewFiles(folders, root, since);
  const names = ['合同.docx', join('按部门', '销售部.xlsx'), '订单.bak'];
  expect(new Set(found.map(({ path }) => path))).toEqual(new Set(names.map((name) => join(root, name))));
});

const INVALID_PATHS = ['..', 'a/../b', 'a/', '/a', 'C:\\a', '\\\\server\\share', 'a\0b', 7, undefined];
test.each(INVALID_PATHS)('rejects the path %j', async (path) => {
  expect(await listWorkspaceDirectory(folders, root, path)).toEqual({ ok: false, error: '路径无效' });
});

test('does not list, enter or search symlinks that leave the workspace', async () => {
  await mkdir(join(home, 'private'));
  await writeFile(join(home, 'private', 'key.txt'), 'secret');
  await symlink(join(home, 'private'), join(root, 'out'));
  await symlink(join(home, 'private', 'key.txt'), join(root, 'key.txt'));
  // Links that lead outside are left out without an error, whereas entering one by its name in the
  // next check is refused as an invalid path.
  expect(await listWorkspaceDirectory(folders, root, '')).toEqual({ ok: true, entries: [] });
  expect(await listWorkspaceDirectory(folders, root, 'out')).toEqual({ ok: false, error: '路径无效' });
  expect(await searchWorkspaceFiles(folders, root, 'key')).toEqual({ ok: true, entries: [] });
});

test('recognises files and folders that the system lists as symlinks', async () => {
  await put('synced.docx');
  await mkdir(join(root, 'synced'));
  await symlink('synced.docx', join(root, 'link.docx'));
  // Only the name is passed, so the type has to come from `lstat` and not from the folder's
  // listing. A real link and a name that doesn't exist both give undefined.
  const kinds = ['synced.docx', 'synced', 'link.docx', 'gone'].map(async (name) => {
    const entry = await withoutLink({ name }, root);
    return entry && (entry.isFile() ? 'file' : 'folder');
  });
  expect(await Promise.all(kinds)).toEqual(['file', 'folder', undefined, undefined]);
});

test('reports a missing or unreadable folder', async () => {
  expect(await listWorkspaceDirectory(folders, root, 'gone')).toEqual({ ok: false, error: '文件或文件夹不存在' });
  await mkdir(join(root, 'closed'));
  await chmod(join(root, 'closed'), 0);
  // The root user may read a folder whatever its permission bits are, so the refusal can't be
  // provoked there.
  const isRoot = process.getuid?.() === 0;
  if (!isRoot && process.platform === 'linux') {
    expect(await listWorkspaceDirectory(folders, root, 'closed')).toEqual({ ok: false, error: '没有权限访问' });
  }
});

test('ranks the best matches first, and returns recent files for an empty query', async () => {
  const names = ['deep/report.docx', 'myreport.docx', 'Report.docx', 'other(1).txt', '.report-notes'];
  for (const name of [...names, '~$report.docx', '.~lock.report.docx#']) await put(name);
  const search = async (query: string, limit?: number) => {
    const result = await searchWorkspaceFiles(folders, root, query, { limit });
    return result.ok ? [result.entries.map(({ relativePath }) => relativePath), result.truncated] : result;
  };
  // The query is trimmed and its case ignored. `Report.docx` begins with it and lies at the top,
  // so it comes before the same name in `deep`, and `myreport.docx`, which has it in the middle,
  // comes last.
  expect(await search(' REP ')).toEqual([
    ['Report.docx', 'deep/report.docx', '.report-notes', 'myreport.docx'],
    undefined,
  ]);
  expect(await search('rep', 1)).toEqual([['Report.docx'], true]);
  expect(await search('Deep/rep')).toEqual([['deep/report.docx'], undefined]);
  // Full-width brackets in the query also match the ASCII ones in the name.
  expect(await search('（1）')).toEqual([['other(1).txt'], undefined]);
  // A time one minute ahead makes this the most recent file, however quickly the others were
  // written.
  await utimes(join(root, 'other(1).txt'), new Date(), new Date(Date.now() + 60_000));
  expect(await search('', 1)).toEqual([['other(1).txt'], undefined]);
});

test('lists and renames entries on the local disk', async () => {
  const disk = new LocalDisk({ path: systemPath, listDrives: async () => ['/'] });
  await put('a.txt');
  await put('b.txt');
  await symlink(home, join(root, 'up'));
  // Unlike the workspace listing, the local disk follows links: `up` leads to a folder outside
  // `root` and counts as a directory.
  const listed = await disk.listLocalDirectory(root);
  expect(listed.ok && listed.entries.map(({ name, kind }) => [name, kind])).toEqual([
    ['up', 'directory'],
    ['a.txt', 'file'],
    ['b.txt', 'file'],
  ]);
  const path = join(root, 'a.txt');
  expect(await disk.renameLocalEntry(path, 'b.txt')).toEqual({ ok: false, error: '同名文件已存在' });
  expect(await disk.renameLocalEntry(path, '../c.txt')).toMatchObject({ error: expect.stringContaining('名称') });
  // The spaces around the new name are dropped. This rename succeeds, so the next one finds no
  // `a.txt` any more.
  expect(await disk.renameLocalEntry(path, ' c.txt ')).toEqual({ ok: true, path: join(root, 'c.txt') });
  expect(await disk.renameLocalEntry(path, 'd.txt')).toEqual({ ok: false, error: '文件或文件夹不存在' });
  expect(await disk.listLocalDirectory('//server/share')).toEqual({ ok: false, error: '路径无效' });
});

/**
 * `deps` is spread last, so a test can replace `stat` or `onChanged`. With its own `onChanged`,
 * the `changed` array stays empty.
 */
function watchFiles(deps: Partial<FileWatchDeps> = {}) {
  const changed: string[] = [];
  const log = { info() {}, warn() {}, error() {}, writeAudit() {} };
  const service = new FileWatchService({ log, stat, onChanged: (path) => changed.push(path), ...deps });
  return { changed, service };
}

test('does not notify about a change of permissions', async () => {
  const { changed, service } = watchFiles();
  await put('a.txt');
  await put('b.txt');
  const [a, b] = [join(root, 'a.txt'), join(root, 'b.txt')];
  await service.watchPaths([a, b]);
  // Permissions are not part of the version, which is made of inode, size and modification time.
  // The later change to `b.txt` gives the watcher time to report `a.txt` wrongly, which would show
  // up in `changed`.
  await chmod(a, 0o600);
  await put('b.txt', 'other');
  await expect.poll(() => changed).toEqual([b]);
  await put('a.txt', 'new');
  await expect.poll(() => changed).toEqual([b, a]);
  service.dispose();
});

test('notifies each time a watched file is replaced, and once when it is deleted', async () => {
  const { changed, service } = watchFiles();
  await put('a.txt');
  await put('b.txt');
  const path = join(root, 'a.txt');
  // The blank string and the number are dropped, which leaves two watches. `root` is one of them,
  // but a folder's version is the constant `folder`, so the change to `b.txt` inside it notifies
  // nobody.
  await service.watchPaths([path, ' ', 3, root]);
  expect(service.size).toBe(2);
  await put('b.txt', 'other');
  for (const round of [1, 2]) {
    await put('new', String(round));
    // The new content is as long as the old, one character, but the rename brings another inode,
    // so the version differs. Polling before the next round matters, as two quick replacements
    // could settle into a single notification.
    await rename(join(root, 'new'), path);
    await expect.poll(() => changed).toEqual(Array(round).fill(path));
  }
  await rm(path);
  await expect.poll(() => changed).toHaveLength(3);
  await service.watchPaths([]);
  expect(service.size).toBe(0);
});

test('notifies about a file that could not be watched as soon as its folder is back', async () => {
  const { changed, service } = watchFiles();
  const path = join(root, 'drive/a.txt');
  await service.watchPaths([path]);
  // The first check has recorded the file as missing. It must be back before the next check about
  // 300 ms later, or the missing state would settle and be notified by itself.
  await put('drive/a.txt');
  await expect.poll(() => changed).toEqual([path]);
  await put('drive/a.txt', 'other');
  await expect.poll(() => changed).toEqual([path, path]);
  service.dispose();
});

test('notifies when a folder further up is renamed, and follows the file again once it is back', async () => {
  const { changed, service } = watchFiles();
  await put('client/2025/a.txt');
  const path = join(root, 'client/2025/a.txt');
  await service.watchPaths([path]);
  await rename(join(root, 'client'), join(root, 'closed'));
  await expect.poll(() => changed).toEqual([path]);
  // Inode, size and modification time are the same as at the start. The return is still notified,
  // because the last version reported was `missing`.
  await rename(join(root, 'closed'), join(root, 'client'));
  await expect.poll(() => changed).toEqual([path, path]);
  await put('client/2025/a.txt', 'other');
  await expect.poll(() => changed).toEqual([path, path, path]);
  service.dispose();
});

test('goes on watching after a change that could not be pushed, and after it was disposed', async () => {
  const onChanged = vi.fn(() => {
    // The watcher records a version as known only after `onChanged` returns. The error leaves the
    // old one in place, so the next check reports the same change again: one write, two calls.
    if (onChanged.mock.calls.length === 1) throw new Error('no window');
  });
  const { service } = watchFiles({ onChanged });
  await put('a.txt');
  await service.watchPaths([join(root, 'a.txt')]);
  await put('a.txt', 'other');
  await expect.poll(() => onChanged.mock.calls.length).toBe(2);
  service.dispose();
  await service.watchPaths([join(root, 'a.txt')]);
  await put('a.txt', 'another');
  await expect.poll(() => onChanged.mock.calls.length).toBe(3);
  service.dispose();
});

test('leaves a slow drive free most of the time', async () => {
  const checks: { from: number; to: number }[] = [];
  const slowStat = async (path: string) => {
    const from = performance.now();
    await delay(40);
    checks.push({ from, to: performance.now() });
    return stat(path);
  };
  const { service } = watchFiles({ stat: slowStat });
  await service.watchPaths([root, home]);
  await expect.poll(() => checks.length).toBe(8);
  service.dispose();
  // The first two checks are skipped, since the pause after them is still the minimum of 300 ms.
  // With two durations known it is 10 × 2 watches × 40 ms = 800 ms. Two such pauses make 1600 ms,
  // more than 8 × the 160 ms spent in these four checks.
  const busyMs = checks.slice(2, 6).reduce((sum, { from, to }) => sum + to - from, 0);
  expect(checks[6]!.from - checks[2]!.from).toBeGreaterThan(8 * busyMs);
});

test('goes on at once after a check during which the computer slept', async () => {
  const { now } = performance;
  let sleptMs = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + sleptMs);
  onTestFinished(() => clock.mockRestore());
  const check = vi.fn(async (path: string) => {
    const found = await stat(path);
    // The clock jumps eight hours during the second check, so that check seems to last that long.
    // The pause uses the shorter of the two latest durations and stays at 300 ms; the longer one
    // would give 10 × 8 = 80 hours.
    if (check.mock.calls.length === 2) sleptMs = 8 * 3_600_000;
    return found;
  });
  const { changed, service } = watchFiles({ stat: check });
  const path = join(root, 'a.txt');
  await put('a.txt');
  await service.watchPaths([path]);
  await expect.poll(() => sleptMs).toBeGreaterThan(0);
  await put('a.txt', 'other');
  await expect.poll(() => changed).toEqual([path]);
  service.dispose();
});

test('a check that came too late is no change', async () => {
  const check = vi.fn((path: string) => stat(path));
  const { changed, service } = watchFiles({ stat: check });
  await put('a.txt');
  let release = () => {};
  // Keeps the drive occupied until `release` is called, so the first check of `a.txt` has to end
  // without an answer.
  const busy = checkOnDrive(root, () => new Promise<void>((resolve) => (release = resolve))).catch(() => undefined);
  await service.watchPaths([join(root, 'a.txt')]);
  release();
  await busy;
  // Had the late check counted as missing, the first settled version would be notified as a
  // change. Settling takes two equal versions in a row, so three calls leave room for that mistake
  // to appear.
  await expect.poll(() => check.mock.calls.length).toBe(3);
  expect(changed).toEqual([]);
  service.dispose();
});

test('finds cloud sandbox artifacts only in sandbox folders', async () => {
  await put('pelvodevu-sandbox-1/out/report.docx');
  await put('pelvodevu-sandbox-1/run.log');
  await put('private/report.docx');
  // A folder that doesn't exist is passed over, and naming `root` twice still gives the report
  // once.
  const found = await listCloudSandboxArtifacts([join(home, 'missing'), root, root]);
  expect(found).toEqual([{ name: 'report.docx', path: join(root, 'pelvodevu-sandbox-1/out/report.docx') }]);
});

test.runIf(process.platform === 'linux')('shares files on platforms that have a share panel', async () => {
  const screen = { x: 0, y: 0, width: 1000, height: 800 };
  const second = { x: 1000, y: 0, width: 1000, height: 800 };
  const displays = [screen, second].map((bounds, index) => ({ bounds, workArea: bounds, scaleFactor: 1 + index }));
  const placement = { bounds: { x: 1100, y: 100, width: 400, height: 300 }, state: 'normal' as const };
  // The centre of the window is (1300, 250), which lies on the second display with scale factor 2.
  // That gives (2600, 500), and half of the 4 × 4 anchor is taken off on both axes.
  expect(anchorFor(placement, displays)).toEqual({ x: 2598, y: 498, width: 4, height: 4 });
  // The chosen file opens its share `\\nas\team` to `b.txt` below, while `\\nas\b` stays refused.
  // The web address, the relative path and the number are dropped, and the two spellings of
  // `C:\a.txt` become one.
  noteChosenPath('\\\\nas\\team\\a.txt');
  const others = ['\\\\nas\\b\\c.txt', 1];
  expect(
    pickShareablePaths(['https://a/b', 'a.txt', ' C:\\a.txt', 'C:\\a.txt', '\\\\nas\\team\\b.txt', ...others]),
  ).toEqual(['C:\\a.txt', '\\\\nas\\team\\b.txt']);

  // Writes the anchor size and then its arguments, separated by `|`, to a file that the test can
  // read. It then sleeps, so the panel is still running when the result is compared.
  await put('panel', `#!/bin/sh\nprintf '%s|' "$ZARN_SHARE_ANCHOR_SIZE" "$@" > ${home}/shown\nsleep 60\n`);
  // `put` creates files that can't be executed, so the script needs this before it can be started.
  await chmod(join(root, 'panel'), 0o755);
  const window = { getPlacement: async () => placement, getDisplays: async () => displays };
  const share = new ShareService({ platform: { sharePanel: 'panel' }, resourcesDir: root, window });
  expect(await share.shareArtifact('报告\n', ['C:\\a.txt'])).toEqual({ ok: true });
  await expect
    .poll(() => readFile(join(home, 'shown'), 'utf8'))
    .toBe('4x4|--x|2598|--y|498|--title|报告|--|C:\\a.txt|');
  share.dispose();
  const without = new ShareService({ platform: {}, resourcesDir: root, window });
  expect(await without.shareArtifact('x', ['C:\\a.txt'])).toEqual({ ok: false, error: '系统分享仅支持 Windows' });
});

test('accepts a root and its descendants after resolving ".." segments', () => {
  // The Windows rules are given explicitly, so these cases mean the same on every platform.
  const windows = new FolderRules(win32);
  // Case and the direction of slashes don't matter, but a root has to match whole segments:
  // `Workshop` is not inside `Work`, nor `team2` inside `team`. A blank root must match nothing,
  // rather than everything.
  const cases: [string, string[], boolean][] = [
    ['C:\\Work\\a.txt', ['c:/work/'], true],
    ['C:\\Work', ['C:\\Work'], true],
    ['C:\\Workshop\\a.txt', ['C:\\Work'], false],
    ['C:\\Work\\..\\Private\\a.txt', ['C:\\Work'], false],
    ['E:\\a.txt', [' ', 'E:\\'], true],
    ['C:\\a.txt', [' ', 'E:\\'], false],
    ['\\\\nas\\team\\a.txt', ['\\\\nas\\team'], true],
    ['\\\\nas\\team2\\a.txt', ['\\\\nas\\team'], false],
  ];
  for (const [target, roots, expected] of cases) expect(windows.isPathUnderRoots(target, roots)).toBe(expected);
});

test("lists a link to a file with the file's size", async () => {
  await writeFile(join(home, 'big'), 'x'.repeat(5000));
  // The target is relative to the folder of the link, so it leads to `big` in `home`. The link
  // itself is only as long as its target text, 6 bytes, so a size of 5000 shows that it was
  // followed.
  await symlink('../big', join(root, 'link'));
  const disk = new LocalDisk({ path: systemPath, listDrives: async () => [] });
  expect(await disk.listLocalDirectory(root)).toMatchObject({ entries: [{ name: 'link', size: 5000 }] });
});
