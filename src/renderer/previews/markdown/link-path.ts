import { fileUrlToFsPath } from '#shared/files/preview-paths';
import { percentDecoded } from '#shared/lib/percent-decoded';

/** `relative` uses "/" and starts at the folder of the workspace or conversation. */
export type LinkTarget = { absolute: string; relative?: undefined } | { relative: string; absolute?: undefined };

export const DRIVE_PATH = /^[a-z]:[\\/]/i;

/**
 * A fragment or a query. It follows a file's extension or, after another name, has nothing of a path itself: in
 * "2#机组/说明.md#进度", only the second "#" begins one.
 */
const SUFFIX = /(?:(?<=\.\w*[a-z]\w*)[#?]|[#?](?!.*(?:\/|\.\w*[a-z]))).*$/is;

/** Finds the file that a link or an image in the Markdown file at `currentPath` refers to. */
export function resolveMarkdownLinkPath(href: string, currentPath: string): LinkTarget | undefined {
  const written = href.replace(SUFFIX, '').trim();
  if (!written) return undefined;
  const local = fileUrlToFsPath(written);
  if (local) return { absolute: local };
  if (isWindowsAbsolute(written)) return { absolute: written };
  // The Markdown parser percent-encodes backslashes and Chinese characters.
  const decoded = percentDecoded(written);
  if (isWindowsAbsolute(decoded)) return { absolute: decoded };
  if (/^[a-z][a-z\d+.-]*:/i.test(written)) return undefined;

  const base = currentPath.replaceAll('\\', '/').replace(/[^/]*$/, '');
  const segments: string[] = [];
  for (const segment of `${base}/${decoded}`.split(/[\\/]/)) {
    if (segment === '..') segments.pop();
    else if (segment && segment !== '.') segments.push(segment);
  }
  const path = segments.join('/');
  if (!path) return undefined;
  if (base.startsWith('//')) return { absolute: `\\\\${segments.join('\\')}` };
  // Without its leading slash, an absolute path would be looked up inside the workspace.
  return base.startsWith('/') ? { absolute: `/${path}` } : { relative: path };
}

function isWindowsAbsolute(path: string): boolean {
  return DRIVE_PATH.test(path) || path.startsWith('\\\\');
}

export function splitRelativePath(path: string): { parent: string; name: string } {
  const parts = path.split('/').filter(Boolean);
  return { name: parts.pop() ?? '', parent: parts.join('/') };
}
