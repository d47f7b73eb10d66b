import { windowsLibrary } from './library.ts';

const kernel32 = windowsLibrary('kernel32.dll', {
  ReplaceFileW:
    'int32_t (str16 replaced, str16 replacement, str16 backup, uint32_t flags, void *exclude, void *reserved)',
  GetLastError: 'uint32_t ()',
});

/** Throws if that fails, which may leave the file only under the name of the backup or of the replacement. */
export function replaceFile(path: string, replacement: string, backup?: string): void {
  if (kernel32.ReplaceFileW(path, replacement, backup ?? null, 0, null, null)) return;
  throw new Error(`ReplaceFileW failed with error ${kernel32.GetLastError() as number}`);
}
