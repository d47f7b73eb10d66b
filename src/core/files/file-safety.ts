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
