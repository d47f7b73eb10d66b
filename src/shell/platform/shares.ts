import { isNetworkPath } from '#shared/files/preview-paths';

/** The network shares that hold a folder or a file which the user has chosen, such as "nas/home". */
const chosenShares = new Set<string>();

/** Call it with each folder and file that the user has chosen. */
export function noteChosenPath(path: string): void {
  const share = shareOf(path);
  if (share) chosenShares.add(share);
}

/**
 * Whether the path is on a network share that the user hasn't chosen. Don't access it then: Windows would send the user's
 * credentials to its host. A share that they have chosen is like a drive.
 */
export function isForeignShare(path: string): boolean {
  return isNetworkPath(path) && !chosenShares.has(shareOf(path) ?? '');
}

/** Returns undefined for a path on a drive, also if it is written as "\\?\C:\". */
function shareOf(path: string): string | undefined {
  const [, host, name] = /^[\\/]{2}(?![?.][\\/])([^\\/]+)[\\/]+([^\\/]+)/.exec(path) ?? [];
  return host && `${host}/${name}`.toLowerCase();
}
