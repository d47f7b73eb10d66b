import path from 'node:path';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import { FolderRules } from '../paths.ts';
import type { RunGit } from './git.ts';

/** Generous, because killing git during a checkout would leave the working tree half updated. */
const SWITCH_TIMEOUT_MS = 10 * 60_000;

/** What git says when it refuses, and why that is. Files that git doesn't know are not listed as changes. */
const REFUSALS: [said: RegExp, reason: (found: string) => string][] = [
  [/local changes to the following files would be/, () => '请先提交或还原未提交的变更'],
  [
    /(?:untracked working tree files would be|would lose untracked files).*\n\t(.+)/,
    (file) => `会覆盖没有提交过的「${file}」，请先把它移走或改名`,
  ],
  [/(?:checked out|used by worktree) at '(.+)'/, (folder) => `这个分支已在另一个文件夹中打开：${folder}`],
  [/cannot switch branch/, () => '请先完成或中止正在进行的合并、变基等操作'],
  [/index\.lock/, () => '另一个 git 命令正在使用这个仓库，请等它结束后重试'],
];

/** Rejects if a task works in one of these folders on the files that a switch would change. */
export async function requireNoTask(git: RunGit, root: string, taskFolders: readonly string[]): Promise<void> {
  const topOf = async (folder: string) => String(await git(folder, ['rev-parse', '--show-toplevel']));
  const top = await topOf(root);
  for (const folder of taskFolders) {
    const isAbove = new FolderRules(path).isPathUnderRoots(root, [folder]);
    if (isAbove || (await topOf(folder).catch(() => '')) === top) {
      throw refused('有任务正在这个文件夹中工作，请等它结束或先停止它');
    }
  }
}

/**
 * Switches to a local branch, or creates the one that follows a remote branch. What exists only in the working tree or
 * in commits without a branch would be lost, so git or this function refuses then.
 */
export async function switchBranch(git: RunGit, root: string, name: string, remoteRef?: string): Promise<void> {
  const unnamed = [
    'rev-list',
    '--ignore-missing',
    '--max-count=1',
    'HEAD',
    '--not',
    '--branches',
    '--tags',
    '--remotes',
  ];
  if (String(await git(root, unnamed))) throw refused('当前的提交不属于任何分支，请先为它新建一个分支');
  // Git would overwrite ignored files by default.
  const command = ['switch', '--no-overwrite-ignore', ...(remoteRef ? ['--track', remoteRef] : [name])];
  try {
    await git(root, command, { timeoutMs: SWITCH_TIMEOUT_MS, canFetch: true });
  } catch (error) {
    // A hook that runs after the switch may fail.
    const current = await git(root, ['branch', '--show-current']);
    if (String(current).trim() === name) return;
    for (const [said, reason] of REFUSALS) {
      const found = said.exec(errorMessage(error));
      if (found) throw refused(reason(found[1] ?? ''), error);
    }
    throw error;
  }
}

function refused(reason: string, cause?: unknown): ZarnError {
  return new ZarnError(`无法切换分支，${reason}`, 'GIT_FAILED', { cause });
}
