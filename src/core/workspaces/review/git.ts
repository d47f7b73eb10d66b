import { execFile } from 'node:child_process';
import { buildRuntimeEnv } from '#core/base';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';
import { ZarnError } from '#shared/lib/errors';
import { resolveExistingDir } from '../existing-dir.ts';

interface GitLimits {
  timeoutMs?: number;
  maxBuffer?: number;
  /**
   * Partial clones fetch missing objects, even for a list of files, through a program that the repository can name.
   * So only commands that the user starts themselves may fetch.
   */
  canFetch?: boolean;
}

/** Runs git in a folder and resolves with its stdout. Rejects with git's error message. */
export type RunGit = (folder: string, args: string[], limits?: GitLimits) => Promise<Buffer>;

const GIT_TIMEOUT_MS = 60_000;
const GIT_MAX_BUFFER_STATUS = 32 * 1024 * 1024;

/** Overrides the user's git config so that the output format is predictable. */
const SETTINGS = [
  'core.quotePath=true',
  'diff.noprefix=false',
  'diff.mnemonicPrefix=false',
  'diff.srcPrefix=a/',
  'diff.dstPrefix=b/',
  'diff.relative=false',
  'diff.submodule=short',
  'diff.suppressBlankEmpty=false',
  'diff.context=3',
  'diff.interHunkContext=0',
  // An untrusted repository can set this to a program, which git would run even for read-only commands.
  'core.fsmonitor=false',
];
/** Optional locks are disabled so that the user's own git commands are never blocked. */
const FORMAT_ARGS = ['--no-pager', '--no-optional-locks', ...SETTINGS.flatMap((setting) => ['-c', setting])];

export function createGit(getProgram: () => string): RunGit {
  return async (folder, args, { timeoutMs = GIT_TIMEOUT_MS, maxBuffer = GIT_MAX_BUFFER_STATUS, canFetch } = {}) => {
    const cwd = await resolveExistingDir(folder);
    return new Promise((resolve, reject) => {
      const options = {
        cwd,
        // A password prompt would hang forever. The reasons for a refusal are read in English.
        env: buildRuntimeEnv({
          GIT_TERMINAL_PROMPT: '0',
          LANGUAGE: 'en',
          ...(!canFetch && { GIT_ALLOW_PROTOCOL: 'none' }),
        }),
        timeout: timeoutMs,
        maxBuffer,
        windowsHide: true,
        encoding: 'buffer' as const,
      };
      execFile(getProgram(), [...FORMAT_ARGS, ...args], options, (error, stdout, stderr) => {
        if (!error) return resolve(stdout);
        const isTooLong = error.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER';
        const reason = isTooLong
          ? '变更内容过大，无法显示'
          : error.killed
            ? 'git 执行超时'
            : decodeRuntimeOutput(stderr).trim();
        reject(new ZarnError(reason || error.message, 'GIT_FAILED', { cause: error }));
      });
    });
  };
}
