import type { FolderRules } from '#core/workspaces';

/** Windows can report a watched path with the prefix for long paths. */
export function pathKey(folders: FolderRules, path: string): string {
  return folders.key(path.replace(/^\\\\\?\\/, ''));
}

/** Drops duplicates and roots that lie inside another. `merged` is their number. */
export function canonicalizeRoots(folders: FolderRules, given: string[]): { roots: string[]; merged: number } {
  const named = given.filter((root) => root.trim());
  const candidates = named
    .map((root) => ({ root: folders.path.resolve(root), key: pathKey(folders, root) }))
    .toSorted((a, b) => a.key.length - b.key.length);
  const accepted: typeof candidates = [];
  for (const candidate of candidates) {
    const isCovered = accepted.some(({ key }) => key === candidate.key || folders.isInside(candidate.key, key));
    if (!isCovered) accepted.push(candidate);
  }
  return { roots: accepted.map(({ root }) => root), merged: named.length - accepted.length };
}
