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

/** The path in a text that a person or the agent wrote: without quotes, and no file address. */
export function normalizePreviewPath(text: string): string {
  let path = text.trim();
  for (let layer = 0; layer < MAX_QUOTES && /^(["'`])[\s\S]*\1$/.test(path) && path.length > 1; layer += 1) {
    path = path.slice(1, -1).trim();
  }
  return /^file:\/\//i.test(path) ? fileUrlToFsPath(path) : path;
}

/** Merely to look at a network share sends the user's login there. */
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

/** The last segment of a path, or of a web address as people read it. */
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
