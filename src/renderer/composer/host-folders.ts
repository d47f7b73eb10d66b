import type { Workspace } from '#shared/files/workspace';

/** Ignores trailing separators and, for Windows paths, case and separator style. */
export function sameHostPath(a: string, b: string): boolean {
  return comparable(a) === comparable(b);
}

function comparable(path: string): string {
  const isWindowsPath = /^(?:[a-z]:|\\\\)/i.test(path);
  const unified = isWindowsPath ? path.replaceAll('/', '\\').toLowerCase() : path;
  return unified.replace(/(?<=.)[\\/]+$/, '');
}

export function folderNameFromPath(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? '';
}

/** A workspace whose check rejects is treated as missing. */
export async function filterWorkspacesWithExistingHostDir(
  workspaces: Workspace[],
  pathExists: (workspaceId: string) => Promise<boolean>,
): Promise<Workspace[]> {
  const exist = await Promise.all(workspaces.map(({ id }) => pathExists(id).catch(() => false)));
  return workspaces.filter((_, index) => exist[index]);
}
