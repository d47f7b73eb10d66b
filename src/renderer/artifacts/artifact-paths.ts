import { withoutAnswerFolder } from '#shared/files/answer-folder';
import { isWindowsPath, normalizePreviewPath, posixToWindowsPath } from '#shared/files/preview-paths';
import { isHttpUrl, joinWorkspaceRelativePath } from '#shared/files/preview-targets';

const cleanPath = (path: string) => normalizePreviewPath(path).replaceAll('\\', '/');
const isAbsolute = (path: string) => /^(?:[a-z]:)?\//i.test(path);

/** Without the trailing slashes, and for a URL without the query and the fragment. */
function barePath(path: string): string {
  const cleaned = cleanPath(path);
  return (isHttpUrl(cleaned) ? cleaned.replace(/[?#].*$/s, '') : cleaned).replace(/\/+$/, '');
}

/** Removes the " (1)" that the downloader adds to a name that is taken. */
export function stripCollisionSuffix(path: string): string {
  return path.replace(/ \(\d+\)(?=(?:\.[^./\\]+)?$)/, '');
}

/** Returns a path that the copies of a downloaded file have in common: the later ones are new versions. */
export function originalPath(path: string): string {
  return stripCollisionSuffix(withoutAnswerFolder(path));
}

export function artifactKey(path: string): string {
  const cleaned = cleanPath(path);
  // Only Windows paths ignore case.
  return isWindowsPath(cleaned) ? cleaned.toLowerCase() : cleaned;
}

/** Whether the first path is a relative one that may name the same file as the other. For keys of `artifactKey`. */
export function isPathEnding(path: string, other: string): boolean {
  return !isAbsolute(path) && `/${other}`.endsWith(`/${path.replace(/^(?:\.\/)+/, '')}`);
}

export function artifactNameKey(path: string): string {
  return barePath(path) && stripCollisionSuffix(artifactFileName(path)).toLowerCase();
}

/**
 * An absolute path beats a relative one; otherwise the longer one wins. Of numbered copies the later one wins, because
 * the agent delivers a new version of a file under the same name.
 */
export function preferArtifactPath(held: string, later: string): string {
  const [a, b] = [cleanPath(held), cleanPath(later)];
  if (isAbsolute(a) !== isAbsolute(b)) return isAbsolute(a) ? held : later;
  const isCopy = originalPath(a) === originalPath(b);
  return isCopy || b.length > a.length ? later : held;
}

export function artifactFileName(path: string): string {
  const name = barePath(path).split('/').at(-1) || path;
  try {
    return isHttpUrl(path) ? decodeURIComponent(name) : name;
  } catch {
    return name;
  }
}

function parentDirName(path: string): string {
  return barePath(path).split('/').filter(Boolean).at(-2) ?? '';
}

export function hostRelativePath(path: string, hostPath: string): string | undefined {
  const file = cleanPath(path);
  const host = cleanPath(hostPath).replace(/\/+$/, '');
  if (!file || !host || !`${file}/`.toLowerCase().startsWith(`${host.toLowerCase()}/`)) return undefined;
  return file.slice(host.length).replace(/^\/+/, '') || artifactFileName(path);
}

/** A label that tells files of the same name apart. */
export function conflictDockLabel(path: string, hostPath = ''): string {
  const within = (folder: string | undefined) => [folder, artifactFileName(path)].filter(Boolean).join('/');
  if (isHttpUrl(path)) return within(URL.parse(path)?.hostname);
  return hostRelativePath(path, hostPath) ?? within(parentDirName(path));
}

/** Returns the absolute path on this computer, or undefined for a URL and for a relative path without a folder. */
export function resolveFileRevealPath(rawPath: string, hostPath: string | undefined): string | undefined {
  const path = normalizePreviewPath(rawPath);
  if (!path || isHttpUrl(path)) return undefined;
  // On a computer with POSIX paths, /mnt/c is an ordinary folder.
  const windowsPath = hostPath?.startsWith('/') ? undefined : posixToWindowsPath(path);
  if (windowsPath) return windowsPath;
  const resolved = joinWorkspaceRelativePath(hostPath, path);
  return [path, resolved].find((each) => isAbsolute(cleanPath(each)));
}
