/*
 * Reads the state of a git repository through the command line and reports when it changes. Each
 * watch has its own timer chain and last snapshot; the shared `timers` map also tells which
 * watches are still alive.
 */
import { randomUUID } from 'node:crypto';
import { runCommand } from './run-command.ts';

const CHECK_MS = 500;

interface Diff {
  repo: { branch: string };
  status: string;
  patch: string;
}

/** Returns the changes in a folder since its last commit. */
export async function readDiff(projectDir: string): Promise<Diff> {
  // Throws the command's output as the error message if it fails.
  const git = async (command: string) => {
    const { code, output } = await runCommand(command, projectDir, AbortSignal.timeout(30_000));
    if (code !== 0) throw new Error(output.trim());
    return output.trim();
  };
  // HEAD doesn't exist in a repository without commits.
  const base = await git('git rev-parse --verify --quiet HEAD').then(
    () => 'HEAD',
    () => '--cached',
  );
  // `--no-optional-locks` keeps the polling from competing with the user's own git commands for
  // the index lock. Without a commit, `--cached` compares the staged files with an empty tree.
  return {
    repo: { branch: await git('git branch --show-current') },
    status: await git('git --no-optional-locks status --porcelain'),
    patch: await git(`git --no-optional-locks diff ${base}`),
  };
}

/** Gateway methods that poll a folder's diff and push changes to the desktop app. */
export function watchDiffs(push: (event: string, payload: object) => void) {
  const timers = new Map<string, NodeJS.Timeout>();
  return {
    async 'project.git.diff_watch'({ project_dir: projectDir }: Record<string, unknown>) {
      const watchId = randomUUID();
      // A failure here reaches the caller, so no watch starts. Later failures count as no change,
      // and the polling goes on.
      let snapshot = await readDiff(String(projectDir));
      const check = async () => {
        const next = await readDiff(String(projectDir)).catch(() => snapshot);
        // The watch may have ended during the read, when there was no pending timer to clear.
        // Without this line it would be scheduled again and never stop.
        if (!timers.has(watchId)) return;
        if (JSON.stringify(next) !== JSON.stringify(snapshot)) {
          push('project.git.diff_changed', { watch_id: watchId, snapshot: next });
        }
        snapshot = next;
        // Set only after a check is done, so slow reads never overlap.
        timers.set(watchId, setTimeout(check, CHECK_MS));
      };
      timers.set(watchId, setTimeout(check, CHECK_MS));
      return { watch_id: watchId, snapshot };
    },
    'project.git.diff_unwatch'({ watch_id: watchId }: Record<string, unknown>) {
      clearTimeout(timers.get(String(watchId)));
      timers.delete(String(watchId));
      return {};
    },
  };
}
