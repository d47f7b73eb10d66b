import type { ChatBlock, FileBlock } from '#shared/chat/chat';
import { stripCollisionSuffix } from '../../artifacts/artifact-paths.ts';
import { artifactIdentityKey } from '../../artifacts/artifacts.ts';

/** Returns the first block of each file. A numbered copy made by the downloader counts as the same file. */
export function distinctFiles(blocks: readonly ChatBlock[]): FileBlock[] {
  const seen = new Set<string>();
  return blocks
    .filter((block) => block.type === 'file')
    .filter((file) => {
      const path = file.url || file.name;
      if (!path) return false;
      const name = file.name?.trim().toLowerCase();
      const keys = [fileBlockKey(file), ...(name ? [`${name}|${stripCollisionSuffix(path)}`] : [])];
      if (keys.some((key) => seen.has(key))) return false;
      for (const key of keys) seen.add(key);
      return true;
    });
}

export const fileBlockKey = (file: FileBlock): string => artifactIdentityKey({ ...file, path: file.url });
