import { randomUUID } from 'node:crypto';
import { runCommand } from './run-command.ts';

const CHECK_MS = 500;

interface Diff {
  repo: { branch: string };
  status: string;
  patch: string;
}

/** What changed in a folder since its last commit. */
export async function readDiff(projectDir: string): Promise<Diff> {
  const ask = async (command: string) => {
    const { code, output } = await runCommand(command, projectDir, AbortSignal.timeout(30_000));
    if (code !== 0) throw new Error(output.trim());
    return output.trim();
  };
  // A repository without commits has none.
  const base = await ask('git rev-parse --verify --quiet HEAD').then(
    () => 'HEAD',
    () => '--cached',
  );
  return {
    repo: { branch: await ask('git branch --show-current') },
    status: await ask('git --no-optional-locks status --porcelain'),
    patch: await ask(`git --no-optional-locks diff ${base}`),
  };
}

/** The gateway's methods to watch folders; each change is pushed to the desktop. */
export function watchDiffs(push: (event: string, payload: object) => void) {
  const timers = new Map<string, NodeJS.Timeout>();
  return {
    async 'project.git.diff_watch'({ project_dir: projectDir }: Record<string, unknown>) {
      const watchId = randomUUID();
      let snapshot = await readDiff(String(projectDir));
      const check = async () => {
        const next = await readDiff(String(projectDir)).catch(() => snapshot);
        if (!timers.has(watchId)) return;
        if (JSON.stringify(next) !== JSON.stringify(snapshot)) {
          push('project.git.diff_changed', { watch_id: watchId, snapshot: next });
        }
        snapshot = next;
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
