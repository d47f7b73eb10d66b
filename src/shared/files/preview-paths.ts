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
  return /^file:\/\//i.test(path) ? fileUrlToFsPath(path) : path;
}

/** Any access to a network share sends the user's credentials to it. */
export function isNetworkPath(path: string): boolean {
  return /^[\\/]{2}/.test(path);
}

function fileUrlToFsPath(address: string): string {
  try {
    const { host, pathname } = new URL(address);
    const path = decodeURIComponent(pathname);
    if (host) return `\\\\${host}${path.replaceAll('/', '\\')}`;
    return /^\/[a-z]:/i.test(path) ? path.slice(1).replaceAll('/', '\\') : path;
  } catch {
    return address;
  }
}

/** Returns the last segment of a path, or the decoded last segment of a URL. */
export function fileNameFromPath(text: string): string {
  const name =
    normalizePreviewPath(text)
      .replace(/[\\/]+$/, '')
      .split(/[\\/]/)
      .at(-1) ?? '';
  if (!/^https?:\/\//i.test(text.trim())) return name || text;
  const segment = name.split(/[?#]/, 1)[0]!;
  try {
    return decodeURIComponent(segment) || text;
  } catch {
    return segment || text;
  }
}

/** In lower case and without the dot. */
export function fileExtension(path: string): string {
  const name = fileNameFromPath(path).toLowerCase();
  const bare = name.replace(/^\./, '');
  if (TEXT_BASENAMES.has(bare)) return bare;
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
}
