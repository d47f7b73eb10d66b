import { ZarnError } from '#shared/lib/errors';
import type { RunGit } from './git.ts';

const PROGRAM_SETTING = /^(?:filter|lfs\.extension)\..*\.(?:clean|smudge|process|required)$/s;
const USER_SCOPES = ['system', 'global'];

/**
 * Wraps `git diff` and `git status` so that they run no program that the repository names: the folder may be a
 * download, or written by the agent. Filters from the user's own configuration still apply.
 */
export function withoutRepositoryPrograms(git: RunGit): RunGit {
  return async (folder, args, limits) => {
    const settings = ['core.hooksPath=/dev/null', ...(await programSettings(git, folder)).map((name) => `${name}=`)];
    // Checking a submodule's working tree would run git with that submodule's configuration.
    const command = [...settings.flatMap((setting) => ['-c', setting]), ...args, '--ignore-submodules=dirty'];
    return git(folder, command, limits);
  };
}

async function programSettings(git: RunGit, folder: string): Promise<string[]> {
  // Scopes and names alternate.
  const fields = String(await git(folder, ['config', '--list', '--show-scope', '--name-only', '-z'])).split('\0');
  const names = fields.filter(
    (name, index) => index % 2 === 1 && !USER_SCOPES.includes(fields[index - 1]!) && PROGRAM_SETTING.test(name),
  );
  // Such a name can't be overridden on the command line.
  if (names.some((name) => /[=\uFFFD]/.test(name))) throw new ZarnError('仓库配置不安全，无法显示变更', 'GIT_FAILED');
  return names;
}
