/*
 * Resolves links and paths to what should be opened, and formats file sizes. artifactOpenTarget
 * strips quotes, joins a relative path to the task's folder, and then picks the browser or a file.
 * No state is kept.
 */
import { extensionsWhere, isWebPreviewTarget } from './preview-kinds.ts';
import { isWindowsHostPath, normalizePreviewPath, normalizePreviewUrl } from './preview-paths.ts';

export const isHttpUrl = (text: string): boolean => /^https?:\/\//i.test(text.trim());

const DOWNLOAD_EXTENSION = /\.(?:docx?|xlsx?|pptx?|zip|rar|7z)$/i;
const FILE_EXTENSION = /\.(?!(?:[sx]?html?|php|aspx?|jsp|do|action)$)[a-z\d]{1,8}$/i;
const SIGNATURE_PARAMETER = /[?&][\w-]*(?:sign|signature|sig|expires|token)=/i;

/** Whether the URL names a file to download, unlike a web page. Links to cloud files are signed. */
export function remoteFileUrlCandidate(url: string): boolean {
  const parsed = isHttpUrl(url) ? URL.parse(url.trim()) : null;
  if (!parsed) return false;
  const { pathname, search } = parsed;
  // "/a.zip" is enough by itself, but "/a.pdf" also needs a parameter such as "?sign=1".
  // "/a.php?sign=1" stays a page.
  return DOWNLOAD_EXTENSION.test(pathname) || (FILE_EXTENSION.test(pathname) && SIGNATURE_PARAMETER.test(search));
}

/** The compact form, e.g. "2.5MB". */
export function formatFileSize(bytes: number): string {
  if (!Number.isFinite(bytes) || bytes < 0) return '0B';
  if (bytes < 1024) return `${bytes}B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)}KB`;
  // Dividing by 10 after rounding drops a zero decimal: 3 GiB gives "3GB", not "3.0GB".
  const [unit, name] = bytes < 1024 ** 3 ? [1024 ** 2, 'MB'] : [1024 ** 3, 'GB'];
  return `${Math.round((bytes / unit) * 10) / 10}${name}`;
}

export function builtinDockBindingExtensions(): string[] {
  return extensionsWhere(({ viewer, isWebPage }) => viewer !== 'none' && !isWebPage);
}

/** Resolves a path that the agent wrote against the task's folder. URLs and absolute paths stay as they are. */
export function joinWorkspaceRelativePath(hostPath: string | undefined, filePath: string): string {
  const input = normalizePreviewPath(filePath);
  const base = hostPath?.trim();
  if (!input || !base || isHttpUrl(input) || isWindowsHostPath(input) || input.startsWith('\\\\')) return input;
  const isWindows = isWindowsHostPath(base);
  // On Windows a leading slash names no drive, so "/a/b.txt" under "C:\w" is joined to
  // "C:\w\a\b.txt".
  if (/^\/(?!\/)/.test(input) && !isWindows) return input;
  const separator = isWindows ? '\\' : '/';
  return base.replace(/[\\/]+$/, '') + separator + input.replace(/^[\\/]+/, '').replaceAll(/[\\/]/g, separator);
}

export function artifactOpenTarget(
  path: string,
  hostPath?: string,
): { kind: 'browser'; url: string } | { kind: 'file'; path: string } {
  const normalized = normalizePreviewPath(path);
  const resolved = joinWorkspaceRelativePath(hostPath, normalized);
  return [path, resolved, normalized].some(isWebPreviewTarget)
    ? { kind: 'browser', url: normalizePreviewUrl(resolved) ?? resolved }
    : { kind: 'file', path: resolved || normalized };
}
