import { accessSync, constants } from 'node:fs';
import { ZarnError } from '#shared/lib/errors';
import type { Platform } from '../platform.ts';

const LINUX_NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge'];
const WINDOWS_PROGRAMS = ['Microsoft\\Edge\\Application\\msedge.exe', 'Google\\Chrome\\Application\\chrome.exe'];

/** Returns the possible browser paths in order of preference. */
export function browserCandidates({ kind, path }: Pick<Platform, 'kind' | 'path'>, env: NodeJS.ProcessEnv): string[] {
  const chosen = env.ZARN_BROWSER ? [env.ZARN_BROWSER] : [];
  const [names, folders] =
    kind === 'windows'
      ? [WINDOWS_PROGRAMS, [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA]]
      : [LINUX_NAMES, (env.PATH ?? '').split(path.delimiter)];
  const installed = folders.flatMap((folder) => folder || []);
  return [...chosen, ...names.flatMap((name) => installed.map((folder) => path.join(folder, name)))];
}

export function findBrowser(platform: Pick<Platform, 'kind' | 'path'>, env: NodeJS.ProcessEnv): string {
  return findBrowsers(platform, env)[0]!;
}

/** Returns the browsers to try one after the other, and at least one. */
export function findBrowsers(platform: Pick<Platform, 'kind' | 'path'>, env: NodeJS.ProcessEnv): string[] {
  const found = browserCandidates(platform, env).filter(isExecutable);
  if (found.length === 0) throw new ZarnError('未找到可用的浏览器，请安装 Edge、Chrome 或 Chromium', 'BROWSER_MISSING');
  // Only on Linux, a browser may be unable to use the profile: those from the snap store can't read hidden folders.
  if (platform.kind === 'windows' || found[0] === env.ZARN_BROWSER) return found.slice(0, 1);
  const isSnap = (path: string) => path.startsWith('/snap/');
  return [...found.filter((path) => !isSnap(path)), ...found.filter(isSnap)];
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
