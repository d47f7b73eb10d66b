export interface CheckedFile {
  name: string;
  mimeType?: string;
  url: string;
  localPath?: string;
  source: 'user';
}

/** Which files may be shown and sent. */
export interface FileSafety {
  isRejectedFilePath(path: string): boolean | Promise<boolean>;
  checkFile(file: CheckedFile): Promise<'accept' | 'reject'>;
}
