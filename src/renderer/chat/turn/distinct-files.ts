import type { ChatBlock, FileBlock } from '#shared/chat/chat';

/** Returns the first block of each file. A numbered copy made by the downloader counts as the same file. */
export function distinctFiles(blocks: readonly ChatBlock[]): FileBlock[] {
  const seen = new Set<string>();
  return blocks
    .filter((block) => block.type === 'file')
    .filter((file) => {
      const path = file.url || file.name;
      if (!path) return false;
      const name = file.name?.trim().toLowerCase();
      const keys = [artifactIdentityKey(file), ...(name ? [`${name}|${stripCollisionSuffix(path)}`] : [])];
      if (keys.some((key) => seen.has(key))) return false;
      for (const key of keys) seen.add(key);
      return true;
    });
}

export function artifactIdentityKey({ artifactId, fileId, url, name }: FileBlock): string {
  if (artifactId?.trim()) return `id:${artifactId.trim().toLowerCase()}`;
  if (fileId?.trim()) return `fid:${fileId.trim().toLowerCase()}`;
  const target = (url?.trim() || name?.trim() || '').replaceAll('\\', '/');
  // Only Windows paths ignore case.
  return target && `path:${/^[a-z]:\//i.test(target) ? target.toLowerCase() : target}`;
}

function stripCollisionSuffix(path: string): string {
  return path.replace(/ \(\d+\)(?=(?:\.[^./\\]+)?$)/, '');
}
