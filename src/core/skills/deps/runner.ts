import { spawn } from 'node:child_process';
import type { Platform } from '#shell';

const KEPT_STDERR = 8192;

export interface RunOptions {
  /** The child's whole environment. */
  env: NodeJS.ProcessEnv;
  timeoutMs: number;
  cwd?: string;
  signal: AbortSignal;
}

/** `code` is null for a child that was killed. */
export interface RunResult {
  code: number | null;
  stderr: string;
}

export type Runner = (program: string, args: string[], options: RunOptions) => Promise<RunResult>;

/** The child's whole process tree is killed on timeout and on cancellation. */
export function spawnRunner(platform: Pick<Platform, 'childrenLeadGroups' | 'killTree'>): Runner {
  return (program, args, { env, cwd, timeoutMs, signal }) =>
    new Promise((resolve, reject) => {
      signal.throwIfAborted();
      const child = spawn(program, args, {
        env,
        cwd,
        stdio: ['ignore', 'ignore', 'pipe'],
        windowsHide: true,
        detached: platform.childrenLeadGroups,
      });
      let stderr = '';
      let isKilled = false;
      const kill = () => {
        isKilled = true;
        if (child.pid) void platform.killTree(child.pid);
      };
      const timer = setTimeout(kill, timeoutMs);
      signal.addEventListener('abort', kill);
      child.stderr.setEncoding('utf8').on('data', (text: string) => (stderr = (stderr + text).slice(-KEPT_STDERR)));
      child.on('error', reject);
      child.on('close', (code) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', kill);
        resolve({ code: isKilled ? null : code, stderr });
      });
    });
}

export function assertSuccess(tool: 'npm' | 'pip', { code, stderr }: RunResult): void {
  if (code === 0) return;
  const outcome = code === null ? `${tool} 执行超时或被终止` : `${tool} 退出码 ${code}`;
  throw new Error(stderr.trim() ? `${outcome}：${stderr.trim().slice(-300)}` : outcome);
}
