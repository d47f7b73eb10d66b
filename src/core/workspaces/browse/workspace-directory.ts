import { realPath } from '#core/base';
import type { DirectoryListing, PageOptions } from '#shared/files/files';
import type { FolderRules } from '../paths.ts';
import { fileFacts, friendlyError, pageOf, withoutLink } from './folder-page.ts';

/** Tool and system folders, hidden from listings and search. */
export const SKIP_DIR_NAMES = new Set([
  'node_modules',
  '__pycache__',
  'venv',
  '.venv',
  '.git',
  '.hg',
  '.svn',
  '.idea',
  '.vs',
  '$RECYCLE.BIN',
  'System Volume Information',
]);

const REFUSED = { ok: false, error: '路径无效' } as const;

/** Returns "" for the root, and undefined for an invalid path or one that leaves the root. */
function normalizeRelativePath(raw: unknown): string | undefined {
  if (typeof raw !== 'string' || raw.includes('\0')) return undefined;
  const path = raw.trim();
  if (['', '.', '/'].includes(path)) return '';
  if (/^(?:[\\/]|[a-z]:[\\/])/i.test(path)) return undefined;
  const segments = path.split(/[\\/]+/);
  return segments.some((segment) => ['', '.', '..'].includes(segment)) ? undefined : segments.join('/');
}

/** Returns one page of a workspace folder, excluding hidden entries and symlinks. */
export async function listWorkspaceDirectory(
  folders: FolderRules,
  root: string,
  relativePath: unknown,
  page: PageOptions = {},
): Promise<DirectoryListing> {
  const path = normalizeRelativePath(relativePath);
  if (path === undefined) return REFUSED;
  try {
    const [realRoot, folder] = await Promise.all([realPath(root), realPath(folders.path.join(root, path))]);
    // A symlink in the path may point outside the workspace.
    if (!folders.same(folder, realRoot) && !folders.isInside(folder, realRoot)) return REFUSED;

    return await pageOf(folder, page, {
      isShown: ({ name }) => !/^(?:\.|~\$)/.test(name) && !SKIP_DIR_NAMES.has(name),
      async kindOf(entry) {
        const found = entry.isFile() ? entry : await withoutLink(entry, folder);
        return found?.isDirectory() ? 'directory' : found?.isFile() ? 'file' : undefined;
      },
      async describe({ name, kind }) {
        const entry = { name, relativePath: path ? `${path}/${name}` : name, kind };
        if (kind === 'directory') return entry;
        const facts = await fileFacts(folders.path.join(folder, name));
        return facts && { ...entry, ...facts };
      },
    });
  } catch (error) {
    return { ok: false, error: friendlyError(error) };
  }
}
