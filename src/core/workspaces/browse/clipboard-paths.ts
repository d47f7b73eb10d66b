import { fileURLToPath } from 'node:url';

/** Extracts local paths from the URI list that file managers put on the clipboard. */
export function parseClipboardFilePaths(uriList: string): string[] {
  const paths = uriList.split(/\r?\n/).flatMap((line) => {
    const address = line.trim();
    if (!address || address.startsWith('#')) return [];
    try {
      return [fileURLToPath(address)];
    } catch {
      return [];
    }
  });
  return [...new Set(paths)];
}
