export interface CheckedFile {
  name: string;
  mimeType?: string;
  url: string;
  localPath?: string;
  source: 'user';
}

/** Content-safety checks that decide whether a file may be shown or sent. */
export interface FileSafety {
  isRejectedFilePath(path: string): boolean | Promise<boolean>;
  checkFile(file: CheckedFile): Promise<'accept' | 'reject'>;
}

/** A check that fails lets the file pass. */
export async function isRejectedFile(safety: FileSafety, path: string): Promise<boolean> {
  try {
    return await safety.isRejectedFilePath(path);
  } catch {
    return false;
  }
}
