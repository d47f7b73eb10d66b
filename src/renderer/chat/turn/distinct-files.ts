import type { ChatBlock, FileBlock } from '#shared/chat/chat';
import { stripCollisionSuffix } from '../../artifacts/artifact-paths.ts';
import { artifactIdentityKey } from '../../artifacts/artifacts.ts';

/**
 * Returns one block for each file, the newest last. Of the numbered copies that the downloader makes, the last has the
 * newest version. But those with ids of their own can be different files, such as the reports on two people of the same
 * name.
 */
export function distinctFiles(blocks: readonly ChatBlock[]): FileBlock[] {
  const files = new Map<string, FileBlock>();
  const seen = new Set<string>();
  for (const file of blocks) {
    const path = file.type === 'file' && (file.url || file.name);
    if (!path || seen.has(fileBlockKey(file))) continue;
    seen.add(fileBlockKey(file));
    const name = file.name?.trim().toLowerCase();
    const copyKey = name && !file.fileId ? `${name}|${stripCollisionSuffix(path)}` : fileBlockKey(file);
    files.delete(copyKey);
    files.set(copyKey, file);
  }
  return [...files.values()];
}

export const fileBlockKey = (file: FileBlock): string => artifactIdentityKey({ ...file, path: file.url });

/** Tells files of one name apart, such as the versions that a cloud agent delivers one after the other. */
export function editionOf(file: FileBlock, files: readonly FileBlock[]): string | undefined {
  const namesakes = files.filter(({ name, fileId }) => fileId && name === file.name);
  const number = namesakes.indexOf(file) + 1;
  if (number === 0 || namesakes.length < 2) return undefined;
  return `第 ${number} 个${number === namesakes.length ? '，最新' : ''}`;
}
