import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type {
  ReviewBranch,
  ReviewBranchList,
  ReviewDiffFile,
  ReviewDiffResult,
  ReviewWatch,
} from '#shared/files/review';
import { mapLimited } from '#shared/lib/async';
import { ZarnError, errorCode, errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import { resolveExistingDir } from '../existing-dir.ts';
import { joinPatches, toReviewDiffFile } from './diff-file.ts';
import { type RunGit, createGit } from './git.ts';
import { withoutRepositoryPrograms } from './inspect.ts';
import { parseGitDiffPatch } from './patch.ts';
import { requireNoTask, switchBranch } from './switch-branch.ts';
import { decodePatchStart, rereadLike } from './text-start.ts';
import { readUntrackedFiles } from './untracked.ts';
import { WorktreeWatch } from './worktree-watch.ts';

export interface ReviewGitDeps {
  /** Called for every command, because another git may have been extracted in the meantime. */
  getGit(): string;
  log(line: string): void;
}

const GIT_MAX_BUFFER_PATCH = 64 * 1024 * 1024;
const STATS_AT_ONCE = 32;
const PATCH_FORMAT = ['--patch', '--no-color', '--no-ext-diff', '--no-textconv', '--find-renames'];

/** Provides a working tree's uncommitted changes and its branches. */
export class ReviewGitService {
  readonly #deps: ReviewGitDeps;
  readonly #git: RunGit;
  readonly #inspect: RunGit;
  readonly #watches = new Map<string, WorktreeWatch>();

  constructor(deps: ReviewGitDeps) {
    this.#deps = deps;
    this.#git = createGit(deps.getGit);
    this.#inspect = withoutRepositoryPrograms(this.#git);
  }

  /**
   * Returns a function that turns a path in the repository into a path on the disk. Git names the repository's folder by
   * its real path, which differs from the user's if that has a link or is on a mapped drive.
   */
  async #openWorktree(root: string): Promise<(name: string) => string> {
    const isInside = await this.#gitText(root, ['rev-parse', '--is-inside-work-tree']).catch(async (error: unknown) => {
      if (errorCode(error) === 'GIT_FAILED' && !(await hasRepositoryFolder(root))) return 'false';
      throw errorMessage(error).includes('safe.directory')
        ? new ZarnError(
            '这个文件夹属于另一个系统用户，git 拒绝读取。可以让助手把它加入 git 的 safe.directory',
            'GIT_FAILED',
            { cause: error },
          )
        : error;
    });
    if (isInside !== 'true') throw new ZarnError('目录不是 git 仓库', 'NOT_A_REPOSITORY');
    const [top = '', prefix = ''] = (
      await this.#gitText(root, ['rev-parse', '--show-toplevel', '--show-prefix'])
    ).split('\n');
    return (name) => (name.startsWith(prefix) ? resolve(root, name.slice(prefix.length)) : resolve(top, name));
  }

  async getDiff(root: string): Promise<ReviewDiffResult> {
    const pathOf = await this.#openWorktree(root);
    // Before the first commit, the files are compared with an empty tree.
    const base = (await this.#exists(root, 'HEAD'))
      ? 'HEAD'
      : await this.#gitText(root, ['hash-object', '-t', 'tree', '/dev/null']);
    const [patch, untracked] = await Promise.all([
      this.#inspect(root, ['diff', base, ...PATCH_FORMAT], { maxBuffer: GIT_MAX_BUFFER_PATCH }),
      this.#git(root, ['ls-files', '--others', '--exclude-standard', '--full-name', '-z', ':/']),
    ]);
    const tracked = await readPatch(patch, pathOf);
    const known = new Set(tracked.map(({ filePath }) => filePath));
    const others = String(untracked)
      .split('\0')
      .filter(Boolean)
      .map(pathOf)
      .filter((path) => !known.has(path));

    const files = [...tracked, ...(await readUntrackedFiles(others))];
    if (files.length === 0) {
      const hasSubmodules = !!(await stat(pathOf('.gitmodules')).catch(() => undefined));
      return { type: 'list', turns: [], ...(hasSubmodules && { hasSubmodules }) };
    }
    const sum = (count: 'linesAdded' | 'linesRemoved') => files.reduce((total, file) => total + file[count], 0);
    return {
      type: 'list',
      turns: [],
      gitDiff: {
        stats: { filesChanged: files.length, linesAdded: sum('linesAdded'), linesRemoved: sum('linesRemoved') },
        files: Object.fromEntries(files.map((file) => [file.filePath, file])),
      },
    };
  }

  async listBranches(root: string): Promise<ReviewBranchList> {
    const [local, remote, current] = await Promise.all([
      this.#listRefs(root, 'refs/heads/'),
      this.#listRefs(root, 'refs/remotes/'),
      this.currentBranch(root),
    ]);
    return { current, local, remote: remote.filter(({ name }) => !/(?:^|\/)HEAD$/.test(name)) };
  }

  /**
   * For a remote branch, switches to the local branch of the same name, creating it if needed. Rejects while a task works
   * on the same files.
   */
  async switchBranch(root: string, checkoutRef: string, taskFolders: readonly string[] = []): Promise<void> {
    const ref = textOf(checkoutRef) ?? '';
    const remoteName = /^refs\/remotes\/[^/]+\/(.+)/.exec(ref)?.[1];
    const name = remoteName ?? ref.replace(/^refs\/heads\//, '');
    // Git would parse such a name as an option or a range.
    if (!name || name.startsWith('-') || /\.\.|\s/.test(ref)) throw new ZarnError('引用无效', 'INVALID_REF');
    const isNew = remoteName && !(await this.#exists(root, `refs/heads/${remoteName}`));
    await requireNoTask(this.#git, root, taskFolders);
    await switchBranch(this.#git, root, name, isNew ? ref : undefined);
  }

  /** Resolves to an empty string if there are no commits yet. */
  currentBranch(root: string): Promise<string> {
    return this.#gitText(root, ['rev-parse', '--abbrev-ref', 'HEAD']).catch(() => '');
  }

  /** Returns a string that changes whenever the working tree changes. */
  async fingerprint(root: string): Promise<string> {
    const [status, head, top] = await Promise.all([
      this.#inspect(root, ['status', '--porcelain=v1', '-z', '--untracked-files=all']).then(String, () => undefined),
      this.#gitText(root, ['rev-parse', 'HEAD', '--abbrev-ref', 'HEAD']).catch(() => ''),
      this.#gitText(root, ['rev-parse', '--show-toplevel']).catch(() => root),
    ]);
    if (status === undefined) return `${head}\nERR`;
    const paths = changedPaths(status);
    const files = await mapLimited(paths, STATS_AT_ONCE, async (path) => {
      const found = await stat(resolve(top, path)).catch(() => undefined);
      return found ? `${path}|${found.mtimeMs}|${found.size}` : `${path}|gone`;
    });
    return [head, status, ...files].join('\n');
  }

  async watch(root: string, onChanged: (watchId: string) => void): Promise<ReviewWatch> {
    await resolveExistingDir(root);
    const watchId = `rw-${randomUUID()}`;
    const watch = new WorktreeWatch({
      watchId,
      fingerprint: () => this.fingerprint(root),
      log: this.#deps.log,
      onChanged: () => onChanged(watchId),
    });
    this.#watches.set(watchId, watch);
    const [branch] = await Promise.all([this.currentBranch(root), watch.start()]);
    this.#deps.log(`订阅已建立 id=${watchId} branch=${branch || '(无)'} root=${root}`);
    return { watchId, branch };
  }

  unwatch(watchId: string): void {
    const watch = this.#watches.get(watchId);
    if (!watch) return;
    this.#watches.delete(watchId);
    watch.close();
    this.#deps.log(`订阅已退订 id=${watchId}`);
  }

  dispose(): void {
    for (const watchId of this.#watches.keys()) this.unwatch(watchId);
  }

  async #gitText(root: string, args: string[]): Promise<string> {
    return String(await this.#git(root, args)).trim();
  }

  #exists(root: string, ref: string): Promise<boolean> {
    return this.#git(root, ['rev-parse', '--verify', '--quiet', ref]).then(
      () => true,
      () => false,
    );
  }

  async #listRefs(root: string, folder: string): Promise<ReviewBranch[]> {
    const refs = (await this.#gitText(root, ['for-each-ref', '--format=%(refname)', folder]))
      .split(/\s+/)
      .filter(Boolean);
    return refs.map((checkoutRef) => ({ name: checkoutRef.slice(folder.length), checkoutRef }));
  }
}

/** Git also fails for a repository that is damaged or belongs to somebody else. */
async function hasRepositoryFolder(folder: string): Promise<boolean> {
  if (await stat(join(folder, '.git')).catch(() => undefined)) return true;
  const parent = dirname(folder);
  return parent !== folder && hasRepositoryFolder(parent);
}

/** Reads file by file, because each may have a different encoding, and lets the core do other work between them. */
async function readPatch(bytes: Buffer, pathOf: (name: string) => string): Promise<ReviewDiffFile[]> {
  const files: ReviewDiffFile[] = [];
  for (let start = 0; start < bytes.length;) {
    const next = bytes.indexOf('\ndiff --git ', start);
    const end = next < 0 ? bytes.length : next + 1;
    const part = bytes.subarray(start, end);
    const { text, isCut } = decodePatchStart(part);
    const [{ path } = { path: '' }] = parseGitDiffPatch(text);
    for (const patch of parseGitDiffPatch(await rereadLike(pathOf(path), text, part))) {
      const file = toReviewDiffFile(patch, pathOf(patch.path), isCut);
      // A file that became a symlink, or the reverse, has two patches.
      if (files.at(-1)?.filePath === file.filePath) files.push(joinPatches(files.pop()!, file));
      else files.push(file);
    }
    start = end;
    await setImmediate();
  }
  return files;
}

/** For a rename or copy, returns the new path and skips the old one that follows it. */
function changedPaths(status: string): string[] {
  const tokens = status.split('\0');
  const paths: string[] = [];
  for (let index = 0; index < tokens.length; index += 1) {
    const token = tokens[index]!;
    if (token.length <= 3) continue;
    paths.push(token.slice(3));
    if (/[RC]/.test(token.slice(0, 2))) index += 1;
  }
  return paths;
}
