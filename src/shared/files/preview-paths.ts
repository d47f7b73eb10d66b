import { percentDecoded } from '../lib/percent-decoded.ts';

/** Text files that have no extension. */
const TEXT_BASENAMES = new Set([
  'dockerfile',
  'makefile',
  'license',
  'readme',
  'changelog',
  'gitignore',
  'gitattributes',
  'editorconfig',
  'npmrc',
  'env',
]);

const MAX_QUOTES = 2;

/** Strips quotes from a path written by the user or the agent, and converts a file URL to a path. */
export function normalizePreviewPath(text: string): string {
  let path = text.trim();
  for (let layer = 0; layer < MAX_QUOTES && /^(["'`])[\s\S]*\1$/.test(path) && path.length > 1; layer += 1) {
    path = path.slice(1, -1).trim();
  }
  return fileUrlToFsPath(path) ?? path;
}

/** Any access to a network share sends the user's credentials to it. The core decides which ones may be accessed. */
export function isNetworkPath(path: string): boolean {
  return /^[\\/]{2}/.test(path);
}

/** Converts "/mnt/d/x", which is the agent's mounted form, and "/d/x", which is Git Bash's, to "D:\x". */
export function posixToWindowsPath(path: string): string | undefined {
  const [, mounted, drive = mounted, rest = ''] = /^\/(?:mnt\/([a-z])|([a-z])(?=\/))(?:\/(.*))?$/i.exec(path) ?? [];
  return drive && `${drive.toUpperCase()}:\\${rest.replaceAll('/', '\\')}`;
}

export const isWindowsPath = (path: string): boolean => /^[a-z]:[\\/]/i.test(path);
export const isUncPath = (path: string): boolean => /^\\\\[^\\/]/.test(path);
export const isWindowsHostPath = (path: string): boolean => isWindowsPath(path) || isUncPath(path);

/** Returns undefined unless the text is a valid file URL. */
export function fileUrlToFsPath(address: string): string | undefined {
  if (!/^file:\/\//i.test(address)) return undefined;
  try {
    const { host, pathname } = new URL(address);
    const path = decodeURIComponent(pathname);
    if (host) return `\\\\${host}${path.replaceAll('/', '\\')}`;
    return /^\/[a-z]:/i.test(path) ? path.slice(1).replaceAll('/', '\\') : path;
  } catch {
    return undefined;
  }
}

/** Takes an absolute Windows, network or POSIX path. */
export function pathToFileUrl(path: string): string {
  const slashed = isWindowsHostPath(path) ? path.replaceAll('\\', '/') : path;
  // `encodeURI` throws on a lone surrogate.
  const encoded = encodeURI(slashed.replaceAll(/\p{Surrogate}/gu, '\ufffd')).replaceAll(/[#?]/g, encodeURIComponent);
  if (isUncPath(path)) return `file:${encoded}`;
  return isWindowsPath(path) ? `file:///${encoded}` : `file://${encoded}`;
}

const BLOCKED_SCHEME = /^(?:javascript|vbscript|data|blob|about|chrome|edge|devtools|view-source|mailto|tel):/i;
/** Matches neither a drive letter nor a host with a port. */
const UNKNOWN_SCHEME = /^[a-z][a-z\d+.-]+:(?!\d+(?:[/?#]|$))/i;

/** Whether an address without a scheme is in the local network. Such sites rarely have a certificate. */
function localPreviewHost(address: string): boolean {
  return /^(?:[\w-]+|[\w.-]+\.localhost|\d{1,3}(?:\.\d{1,3}){3}|\[[\da-f:.]+\])(?::\d+)?(?:[/?#]|$)/i.test(address);
}

/** Turns an address or a path into a URL for the browser. Returns undefined if it must not be opened. */
export function normalizePreviewUrl(text: string): string | undefined {
  const address = text.trim();
  if (!address || BLOCKED_SCHEME.test(address)) return undefined;
  if (/^(?:https?|file):\/\//i.test(address)) return address;
  if (UNKNOWN_SCHEME.test(address)) return undefined;
  if (isWindowsHostPath(address) || /^\/(?!\/)/.test(address)) return pathToFileUrl(address);
  return `${localPreviewHost(address) ? 'http' : 'https'}://${address}`;
}

/** Returns the last segment of a path, or the decoded last segment of a URL. */
export function fileNameFromPath(text: string): string {
  const name =
    normalizePreviewPath(text)
      .replace(/[\\/]+$/, '')
      .split(/[\\/]/)
      .at(-1) ?? '';
  if (!/^https?:\/\//i.test(text.trim())) return name || text;
  return percentDecoded(name.split(/[?#]/, 1)[0]!) || text;
}

/** In lower case and without the dot. */
export function fileExtension(path: string): string {
  const name = fileNameFromPath(path).toLowerCase();
  const bare = name.replace(/^\./, '');
  if (TEXT_BASENAMES.has(bare)) return bare;
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
}
