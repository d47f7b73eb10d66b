/*
 * Runs the review code against real git repositories in a temporary folder, and calls the patch
 * parser, the diff builder and the worktree watch directly where a repository is not needed. The
 * hooks give each test a fresh home folder, a repository inside it and a new service, held in
 * shared variables that the helpers read when called. A typical test writes files, commits,
 * changes something and then compares what the service reports. Programs planted in git's config
 * or hooks leave a marker file in the home folder, so that the absence of the marker shows that
 * git did not start them.
 */
import { execFileSync } from 'node:child_process';
import { chmod, chown, mkdir, mkdtemp, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ReviewDiffHunk } from '#shared/files/review';
import { createPlatform } from '#shell';
import { installedTools } from '../provided-tools.ts';
import { buildUntrackedFile, toReviewDiffFile } from './diff-file.ts';
import { parseGitDiffPatch, parseHunkHeader, unquoteGitPath } from './patch.ts';
import { ReviewGitService } from './review-service.ts';
import { WorktreeWatch } from './worktree-watch.ts';

let top: string;
let home: string;
let service: ReviewGitService;
const lines: string[] = [];

/**
 * Throws if git exits with an error, so a broken setup fails the test at once. The identity is
 * passed on each call, because the stubbed HOME has no git config to take it from.
 */
const gitIn = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder, stdio: 'pipe' });
const git = (...args: string[]) => gitIn(top, ...args);
/**
 * Paths are relative to the repository and may name folders that do not exist yet: for
 * `docs/a.txt`, joining `..` yields `docs`, which is created first.
 */
const put = async (path: string, text: string | Buffer) => {
  await mkdir(join(top, path, '..'), { recursive: true });
  await writeFile(join(top, path), text);
};
const commit = () => {
  git('add', '.');
  git('commit', '--quiet', '--message', 'x');
};

// The repository is one level below the home folder, so clones, links and marker files can lie
// beside it without showing up as untracked files. The service is created after HOME is stubbed.
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'review-'));
  top = join(home, 'project');
  // Isolate the tests from the developer's git config.
  vi.stubEnv('HOME', home);
  await mkdir(top);
  git('init', '--quiet', '--initial-branch=main');
  lines.length = 0;
  service = new ReviewGitService({ ...installedTools(createPlatform()), log: (line) => lines.push(line) });
});
// The service is disposed before its folder is deleted, since a test that fails early never
// reaches its own `unwatch`.
afterEach(async () => {
  service.dispose();
  vi.unstubAllEnvs();
  await rm(home, { recursive: true, force: true });
});

// Octal escapes are bytes, not characters: `\346\226\207` are the three UTF-8 bytes of 文. An
// escaped backslash has to be consumed as a pair, or `\\101` would turn into a backslash and an
// "A". Unquoted names and a lone quote come back as they are.
test.each([
  ['a b.txt', 'a b.txt'],
  [String.raw`"\346\226\207 \"x\"\t\\101\12"`, '文 "x"\t\\101\n'],
  [String.raw`"end\"`, 'end'],
  ['"', '"'],
])('unquotes %s to %j', (quoted, path) => {
  expect(unquoteGitPath(quoted)).toBe(path);
});

// A mode change has no `---` and `+++` lines, so its path must come from the header, where ` b/`
// occurs twice. Inside a hunk, the counts of the header decide what a line is: with two old lines
// expected, `--- was a comment` is a removed line and not a file name, which gives 2 removed and 1
// added.
test('parses the paths of a patch for every kind of name and change', () => {
  const patch = [
    'diff --git a/b/c b/b/c',
    'old mode 100644',
    'new mode 100755',
    'diff --git a/with space b/with space',
    '--- a/with space\t',
    '+++ b/with space\t',
    '@@ -1,2 +1 @@ function',
    '--- was a comment',
    '-x',
    '+++ y',
    '\\ No newline at end of file',
    String.raw`diff --git "a/\346\226\207" b/text`,
    'rename from "\\346\\226\\207"',
    'rename to text',
    'diff --git a/gone b/gone',
    'deleted file mode 100644',
    '--- a/gone',
    '+++ /dev/null',
  ].join('\n');
  expect(parseGitDiffPatch(patch)).toMatchObject([
    { path: 'b/c', oldPath: 'b/c', hunks: [] },
    {
      path: 'with space',
      oldPath: 'with space',
      linesAdded: 1,
      linesRemoved: 2,
      hunks: [{ oldLines: 2, newLines: 1 }],
    },
    { path: 'text', oldPath: '文' },
    { path: 'gone', oldPath: 'gone', isDeletedFile: true },
  ]);
  expect(parseHunkHeader('@@ what @@')).toBeUndefined();
});

// Git describes a change of type as a deletion followed by a creation of the same path. Both must
// end up in one entry: two lines removed, and one added for the link's target.
test('a file that became a symlink keeps the lines that it lost', async ({ skip }) => {
  skip(process.platform === 'win32');
  await put('a', 'one\ntwo\n');
  commit();
  await rm(join(top, 'a'));
  await symlink('elsewhere', join(top, 'a'));
  const { gitDiff } = await service.getDiff(top);
  expect(gitDiff).toMatchObject({
    stats: { filesChanged: 1, linesAdded: 1, linesRemoved: 2 },
    files: { [join(top, 'a')]: { status: 'modified', isNewFile: false, isDeletedFile: false } },
  });
});

// An empty `.gitmodules` is enough for the flag. `toEqual` also requires that there is no diff in
// the result when nothing has changed.
test('says that changes within submodules are not listed', async () => {
  await put('.gitmodules', '');
  commit();
  expect(await service.getDiff(top)).toEqual({ type: 'list', turns: [], hasSubmodules: true });
});

test('rejects when the folder no longer exists', async () => {
  await rm(top, { recursive: true });
  const calls = [
    service.getDiff(top),
    service.listBranches(top),
    service.switchBranch(top, 'main'),
    service.watch(top, vi.fn()),
  ];
  await Promise.all(calls.map((call) => expect(call).rejects.toThrow('工作空间目录不存在')));
});

// The limit of 5000 lines counts across hunks: 4997 + 3 fills it, so the second hunk is cut and
// the third dropped. The cut hunk keeps the counts of its header.
test('truncates a long diff inside a hunk', () => {
  const hunk = (count: number): ReviewDiffHunk => ({
    ...parseHunkHeader('@@ -1,9 +1,9 @@')!,
    lines: Array.from({ length: count }, () => '+x'),
  });
  const [patch] = parseGitDiffPatch('diff --git a/a b/a');
  const cut = toReviewDiffFile({ ...patch!, hunks: [hunk(4997), hunk(5), hunk(1)] }, '/a');
  expect(cut).toMatchObject({ isTruncated: true, linesAdded: 5000, hunks: [{}, { oldLines: 9 }] });
  // A limit reached exactly at the end of a hunk must not leave an empty hunk behind, but the file
  // still counts as truncated.
  const full = toReviewDiffFile({ ...patch!, hunks: [hunk(5000), hunk(1)] }, '/a');
  expect([full.isTruncated, full.hunks.length]).toEqual([true, 1]);
  // With 4000 lines on each side, cutting from the end would show mostly removals. Both sides are
  // shortened alike instead: 1 context line + 2499 + 2499 = 4999 lines.
  const lines = [' a', ...Array.from({ length: 8000 }, (_, index) => (index < 4000 ? '-x' : '+y'))];
  const reformatted = toReviewDiffFile({ ...patch!, hunks: [{ ...hunk(0), lines }] }, '/a');
  expect(reformatted).toMatchObject({ isTruncated: true, linesAdded: 2499, linesRemoved: 2499 });

  // The final line feed does not start a fourth line, and a carriage return stays part of its
  // line. Here the hunk's `newLines` is the number of lines kept.
  const content = { text: 'a\r\nb\nc\n', isBinary: false, isCut: false };
  expect(buildUntrackedFile('/a', content)).toMatchObject({ isTruncated: false, linesAdded: 3 });
  expect(buildUntrackedFile('/a', content, 2)).toMatchObject({
    isTruncated: true,
    hunks: [{ oldStart: 0, oldLines: 0, newStart: 1, newLines: 2, lines: ['+a\r', '+b'] }],
  });
});

// A row has 3505 bytes, so each version is about 3.5 MB and only some 598 changed rows fit into
// `FILE_LIMIT`. Git lists all 1000 removed rows first; without the added rows that
// `withAddedLines` appends, the change would look like a deletion.
test('only the start of a huge changed file is read, of both its sides, and the other files whole', async () => {
  const table = (word: string) => `${word},${'金额,'.repeat(500)}\n`.repeat(1000);
  await put('table.csv', table('old'));
  await put('z.txt', 'one\n');
  commit();
  await put('table.csv', table('new'));
  await put('z.txt', 'two\n');
  const { gitDiff } = await service.getDiff(top);
  const [cut, whole] = Object.values(gitDiff!.files);
  expect(cut).toMatchObject({ isTruncated: true, linesRemoved: expect.toSatisfy((count) => count > 100) });
  expect(Math.abs(cut!.linesAdded - cut!.linesRemoved)).toBeLessThan(10);
  expect(whole).toMatchObject({ isTruncated: false, linesAdded: 1, linesRemoved: 1 });
});

test('shows changes in old encodings as they were written, also if the file is UTF-8 now', async () => {
  const gbk = Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 0x0a]);
  await put('latin.txt', Buffer.from('café\nnaïve\n', 'latin1'));
  await put('gbk.txt', gbk);
  await put('saved.txt', gbk);
  // "状态" and "小时", which are also valid UTF-8.
  const [state, hours] = [Buffer.from([0xd7, 0xb4, 0xcc, 0xac, 0x0a]), Buffer.from([0xd0, 0xa1, 0xca, 0xb1, 0x0a])];
  // The blank lines keep the GBK text out of the three context lines, so the patch alone is valid
  // UTF-8. Only the rest of the file reveals the encoding, which is what `rereadLike` looks at.
  const others = Buffer.concat([Buffer.from('\n'.repeat(5)), ...Array.from({ length: 5 }, () => gbk)]);
  await put('source.c', Buffer.concat([state, others]));
  commit();
  await put('source.c', Buffer.concat([hours, others]));
  await put('latin.txt', Buffer.from('café\nnaïveté\n', 'latin1'));
  await put('gbk.txt', Buffer.concat([gbk, gbk]));
  await put('saved.txt', '您好\n');
  const { gitDiff } = await service.getDiff(top);
  // The order is that of the paths, not of the calls above. In `saved.txt` the two sides have
  // different encodings, so they have to be decoded separately.
  expect(Object.values(gitDiff!.files).map(({ hunks }) => hunks[0]!.lines)).toEqual([
    [' 你好', '+你好'],
    [' café', '-naïve', '+naïveté'],
    ['-你好', '+您好'],
    ['-状态', '+小时', ' ', ' ', ' '],
  ]);
});

// Without a commit, the staged file is compared with nothing, and its text comes from the working
// tree rather than the index. The whole repository is listed although a subfolder was asked for.
test('handles a subfolder of a repository without commits', async () => {
  await put('staged.txt', 'a\n');
  git('add', '.');
  await put('staged.txt', 'changed\n');
  await put('docs/新.txt', 'b');
  await put('elsewhere.txt', 'c');
  const { gitDiff } = await service.getDiff(join(top, 'docs'));
  const paths = ['staged.txt', 'docs/新.txt', 'elsewhere.txt'].map((name) => join(top, name));
  expect(Object.keys(gitDiff!.files)).toEqual(paths);
  expect(gitDiff!.files[paths[0]!]!.hunks[0]!.lines).toEqual(['+changed']);
  expect(await service.listBranches(top)).toEqual({ current: '', local: [], remote: [] });
  await expect(service.getDiff(home)).rejects.toThrow('目录不是 git 仓库');
  // The same service has just found git, so the lookup has to follow the current PATH.
  vi.stubEnv('PATH', `.:${home}`);
  await expect(service.getDiff(top)).rejects.toThrow('未找到 Git');
});

// Git reports the real path of a repository's top folder. The results must be mapped back to the
// folder that the caller named, both for a link into the repository and for one to its top.
test('a repository behind a link has the paths of the link', async () => {
  await put('docs/a.txt', 'a');
  await put('b.txt', 'b');
  commit();
  await put('docs/a.txt', 'changed');
  const link = join(home, 'link');
  await symlink(join(top, 'docs'), link);
  const filesOf = async (folder: string) => Object.keys((await service.getDiff(folder)).gitDiff!.files);
  expect(await filesOf(link)).toEqual([join(link, 'a.txt')]);
  await rm(link);
  await symlink(top, link);
  expect(await filesOf(link)).toEqual([join(link, 'docs/a.txt')]);
});

test('a repository that git refuses is not called a folder without one', async ({ skip }) => {
  await put('docs/a.txt', 'a');
  await put('.git/config', '[damaged');
  await expect(service.getDiff(join(top, 'docs'))).rejects.toMatchObject({ code: 'GIT_FAILED' });
  // Only root can give a folder away, so the rest is skipped for other users, after the first
  // expectation has been checked. The repository is created before the change of owner, which
  // makes git refuse it.
  skip(process.getuid?.() !== 0);
  git('init', '--quiet', home);
  await chown(home, 1, 1);
  await expect(service.getDiff(home)).rejects.toThrow('属于另一个系统用户');
});

// `big.log` is 5.2 MB and exceeds both the byte and the line limit. `one-line.json` has no line
// end within the first 2 MiB, so `startOf` keeps nothing and the file is truncated with no lines.
// The zeros in `movie.mp4` make it binary. `nested` is a folder, for which `readContent` returns
// undefined.
test('reads only the start of untracked files and does not follow symlinks', async ({ skip }) => {
  skip(process.platform !== 'linux');
  await put('big.log', 'line of text\n'.repeat(400_000));
  await put('one-line.json', 'x'.repeat(3_000_000));
  await put('gbk.csv', Buffer.from([0xc4, 0xe3, 0xba, 0xc3, 0x0a]));
  await put('movie.mp4', Buffer.alloc(10_000));
  await symlink('/dev/zero', join(top, 'link'));
  gitIn(top, 'init', '--quiet', 'nested');
  const { gitDiff } = await service.getDiff(top);
  const seen = Object.values(gitDiff!.files).map(({ filePath, linesAdded, isTruncated, isBinary, hunks }) => [
    basename(filePath),
    { linesAdded, isTruncated, isBinary },
    hunks[0]?.lines[0],
  ]);
  expect(seen).toEqual([
    ['big.log', { linesAdded: 5000, isTruncated: true, isBinary: false }, '+line of text'],
    ['gbk.csv', { linesAdded: 1, isTruncated: false, isBinary: false }, '+你好'],
    ['link', { linesAdded: 1, isTruncated: false, isBinary: false }, '+/dev/zero'],
    ['movie.mp4', { linesAdded: 0, isTruncated: false, isBinary: true }, undefined],
    ['nested', { linesAdded: 0, isTruncated: false, isBinary: false }, undefined],
    ['one-line.json', { linesAdded: 0, isTruncated: true, isBinary: false }, undefined],
  ]);
});

test('ignores repository config that would change the output or run a program', async ({ skip }) => {
  skip(process.platform !== 'linux');
  await put('a.txt', 'old\n\nend\n');
  commit();
  const program = join(home, 'program');
  await writeFile(program, `#!/bin/sh\ntouch '${home}/started'\n`);
  await chmod(program, 0o755);
  for (const name of ['core.fsmonitor', 'diff.external', 'core.pager']) git('config', name, program);
  // `diff.suppressBlankEmpty` would drop the space of the empty context line, and `diff.context`
  // below would remove the context entirely. The expected lines contain both.
  for (const name of ['diff.noprefix', 'diff.suppressBlankEmpty', 'color.ui']) git('config', name, 'true');
  git('config', 'color.ui', 'always');
  git('config', 'diff.context', '0');
  await put('a.txt', 'new\n\nend\n');
  // Git commands of the setup may have started the program, so the marker is cleared to count only
  // what the service starts.
  await rm(join(home, 'started'), { force: true });
  const { gitDiff } = await service.getDiff(top);
  expect(gitDiff!.files[join(top, 'a.txt')]!.hunks[0]!.lines).toEqual(['-old', '+new', ' ', ' end']);
  await service.fingerprint(top);
  await expect(readFile(join(home, 'started'))).rejects.toThrow('ENOENT');
});

test('creates a local branch for a remote one only once', async () => {
  await put('a', 'x');
  commit();
  git('branch', 'team/draft');
  const clone = join(home, 'clone');
  gitIn(home, 'clone', '--quiet', top, clone);
  const remote = ['main', 'team/draft'].map((name) => ({
    name: `origin/${name}`,
    checkoutRef: `refs/remotes/origin/${name}`,
  }));
  expect((await service.listBranches(clone)).remote).toEqual(remote);
  // The first switch creates `team/draft`, the second returns to the `main` that the clone already
  // has, and the third must reuse the branch. Two local branches remain. Only `origin/` is removed
  // from the name, not everything up to the last slash.
  for (const { checkoutRef } of [remote[1]!, remote[0]!, remote[1]!]) await service.switchBranch(clone, checkoutRef);
  expect(await service.listBranches(clone)).toMatchObject({ current: 'team/draft', local: [{}, {}] });
});

// A name with a leading dash would be read by git as an option, also once its `refs/` prefix is
// gone. The cast lets undefined through, which the parameter's type excludes.
test.each([undefined, '', ' ', '-f', 'refs/heads/-f', 'refs/remotes/origin/--force', 'main..x', 'a b'])(
  'rejects the invalid ref %j',
  async (ref) => {
    await expect(service.switchBranch(top, ref as string)).rejects.toThrow('引用无效');
  },
);

// Each row prepares one obstacle and names a part of the message it must lead to. The messages
// differ, so a refusal for another reason fails the test.
test.each<[string, () => unknown, string]>([
  ['an ignored file that the branch has', () => put('.env', 'my key'), '会覆盖没有提交过的「.env」'],
  ['an ignored folder in place of a file', () => put('出力/a', 'x'), '会覆盖没有提交过的「出力」'],
  ['a changed file', () => put('a', 'changed'), '请先提交或还原'],
  ['a branch that is open elsewhere', () => git('worktree', 'add', '../elsewhere', 'next'), '另一个文件夹中打开：/'],
  [
    'commits without a branch',
    () => git('switch', '--detach', '--quiet', 'main') && git('commit', '--allow-empty', '--message', 'x'),
    '不属于任何分支',
  ],
  [
    'a merge without its commit',
    () => {
      git('merge', '--no-ff', '--no-commit', 'side');
    },
    '请先完成或中止',
  ],
  ['the lock of another command', () => put('.git/index.lock', ''), '另一个 git 命令'],
  ['a task in a subfolder', () => mkdir(join(top, 'docs')), '有任务正在这个文件夹中工作'],
])('a switch of the branch is refused and changes nothing: %s', async (name, prepare, reason) => {
  // `next` tracks `.env`, `出力` and another version of `a`, while `main` ignores the first two. So
  // each of them can collide with a file that exists only in the working tree.
  await put('a', 'one');
  commit();
  git('switch', '--quiet', '--create', 'side');
  await put('c', 'side');
  commit();
  git('switch', '--quiet', '--create', 'next', 'main');
  for (const file of ['.env', '出力', 'a']) await put(file, 'of the branch');
  commit();
  git('switch', '--quiet', 'main');
  await put('.gitignore', '.env\n出力\n');
  commit();
  await prepare();
  const state = () => [git('status', '--porcelain', '--ignored', '--branch'), git('rev-parse', 'HEAD')].map(String);
  const before = state();
  // The folder is passed only for the row whose name starts with "a task", so that name matters.
  const taskFolders = name.startsWith('a task') ? [join(top, 'docs')] : [];
  await expect(service.switchBranch(top, 'refs/heads/next', taskFolders)).rejects.toThrow(reason);
  expect(state()).toEqual(before);
});

// Git exits with an error because of the hook, although the branch has changed; `switchBranch`
// therefore checks the current branch before it reports a failure. `vendor` has its own
// repository, so a task there does not block the switch.
test('a switch succeeds although a hook fails after it, and a task works elsewhere', async ({ skip }) => {
  skip(process.platform !== 'linux');
  await put('a', 'x');
  commit();
  git('branch', 'next');
  await put('.git/hooks/post-checkout', '#!/bin/sh\nexit 1\n');
  await chmod(join(top, '.git/hooks/post-checkout'), 0o755);
  const other = join(top, 'vendor');
  gitIn(top, 'init', '--quiet', other);
  await service.switchBranch(top, 'refs/heads/next', [other]);
  expect(await service.currentBranch(top)).toBe('next');
});

test('notifies about file changes, commits and other branches', async () => {
  await put('a', 'x');
  commit();
  const changes: string[] = [];
  const { watchId, branch } = await service.watch(top, (id) => changes.push(id));
  expect(branch).toBe('main');
  await put('folder/b', 'y');
  await expect.poll(() => changes).toEqual([watchId]);
  commit();
  await expect.poll(() => changes.length).toBeGreaterThan(1);
  // `src` sorts after the 600 untracked files, so the fingerprint must not stop at the first few
  // hundred entries.
  for (let file = 0; file < 600; file += 1) await put(`modules/${file}`, '');
  await put('src', 'old');
  const crowded = await service.fingerprint(top);
  await put('src', 'newer');
  const before = await service.fingerprint(top);
  expect(before).not.toBe(crowded);
  // A new branch at the same commit changes no file, so the fingerprint has to include the branch
  // itself.
  git('switch', '--quiet', '--create', 'feature');
  expect(await service.fingerprint(top)).not.toBe(before);
  service.unwatch(watchId);
});

test('a closed watch reads no more fingerprints', async () => {
  vi.useFakeTimers();
  // Registered before anything can fail, so the faked clock does not leak into later tests.
  onTestFinished(() => void vi.useRealTimers());
  const fingerprint = vi.fn(async () => '');
  const watch = new WorktreeWatch({ watchId: 'w', fingerprint, log: () => undefined, onChanged: vi.fn() });
  await watch.start();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(fingerprint.mock.calls.length).toBeGreaterThan(2);
  watch.close();
  fingerprint.mockClear();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(fingerprint).not.toHaveBeenCalled();
});

// Four calls of 5 s are 20 s of work in 99 s, so the pause must grow with the duration of a call.
// A fixed pause of 5 s would lead to ten calls.
test('a watch leaves the computer mostly idle, also if git takes long', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fingerprint = vi.fn(() => new Promise<string>((resolve) => setTimeout(resolve, 5000, '')));
  const watch = new WorktreeWatch({ watchId: 'w', fingerprint, log: () => undefined, onChanged: vi.fn() });
  // Not awaited, because the fingerprint resolves only when the next line moves the faked clock.
  void watch.start();
  await vi.advanceTimersByTimeAsync(99_000);
  watch.close();
  expect(fingerprint).toHaveBeenCalledTimes(4);
});

test.each([
  ['a clean filter', () => git('config', 'filter.x.clean', `touch "${join(home, 'RAN')}"; cat`)],
  ['a filter process', () => git('config', 'filter.x.process', `touch "${join(home, 'RAN')}"`)],
  [
    'a filter in an included file',
    async () => {
      await put('.git/more', `[filter "x"]\nrequired = true\nclean = touch ../RAN && cat\n`);
      git('config', 'include.path', 'more');
    },
  ],
  [
    "a submodule's filter",
    async () => {
      gitIn(join(top, 'sub'), 'config', 'filter.x.clean', `touch "${join(home, 'RAN')}"; cat`);
      await put('sub/f', 'two\n');
    },
  ],
  [
    'a hook',
    async () => {
      await put('.git/hooks/post-index-change', '#!/bin/sh\ntouch ../RAN\n');
      await chmod(join(top, '.git/hooks/post-index-change'), 0o755);
      // The outdated time makes git's stored file data stale. A status would then normally refresh
      // and write the index, which triggers this hook.
      await utimes(join(top, '.gitattributes'), 1, 1);
    },
  ],
])('looking at the changes does not run %s', async (_name, plant) => {
  for (const folder of ['', 'sub']) {
    await put(join(folder, '.gitattributes'), 'f filter=x\n');
    await put(join(folder, 'f'), 'one\n');
  }
  // The inner repository needs a commit before the outer one can record it as a submodule.
  for (const args of [['init'], ['add', '.'], ['commit', '--message', 'x']]) gitIn(join(top, 'sub'), ...args);
  commit();
  // Planted after the commits, since `git add` would run the filters itself.
  await plant();
  // The new text has the same length as the old one, so git has to compare the contents, which is
  // when a clean filter would run. The change in `sub` is not counted.
  await put('f', 'two\n');
  expect((await service.getDiff(top)).gitDiff?.stats).toEqual({ filesChanged: 1, linesAdded: 1, linesRemoved: 1 });
  expect(await service.fingerprint(top)).toContain(' M f');
  await expect(readFile(join(home, 'RAN'))).rejects.toThrow('ENOENT');
});

// With skip-worktree set and the file gone, git reads the ignore rules from the object in the
// index. That object is deleted too, so a partial clone would fetch it from its remote by running
// the `uploadpack` command.
test("looking for new files does not fetch a partial clone's missing ignore file", async () => {
  await put('.gitignore', 'x\n');
  commit();
  git('update-index', '--skip-worktree', '.gitignore');
  const blob = String(git('rev-parse', ':.gitignore')).trim();
  await rm(join(top, '.gitignore'));
  await rm(join(top, '.git/objects', blob.slice(0, 2), blob.slice(2)));
  // Git honours `extensions.partialClone` in a repository of format version 1.
  git('config', 'core.repositoryFormatVersion', '1');
  git('config', 'extensions.partialClone', 'origin');
  git('config', 'remote.origin.url', '.');
  git('config', 'remote.origin.uploadpack', `touch "${join(home, 'RAN')}"; false`);
  await put('new', 'x\n');
  expect((await service.getDiff(top)).gitDiff?.stats).toEqual({ filesChanged: 1, linesAdded: 1, linesRemoved: 0 });
  await expect(readFile(join(home, 'RAN'))).rejects.toThrow('ENOENT');
});
