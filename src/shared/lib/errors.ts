/** Base class of errors with a code that callers can branch on. */
export class ZarnError extends Error {
  readonly code: string;

  constructor(message: string, code: string, options?: ErrorOptions) {
    super(message, options);
    this.name = new.target.name;
    this.code = code;
  }
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export function errorCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return typeof code === 'string' ? code : undefined;
}

/** Whether there is nothing at the path that was looked at. */
export const isMissingFile = (error: unknown): boolean => ['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '');

const FILE_FAILURES: Record<string, string> = {
  ENOSPC: '磁盘空间不足，请清理后重试',
  EACCES: '没有权限访问这个文件夹或文件',
  EPERM: '没有权限访问这个文件夹或文件',
  EROFS: '这个磁盘是只读的，无法写入',
  EBUSY: '文件正被其他程序占用，请稍后重试',
  EIO: '磁盘读写出错，请检查磁盘后重试',
  EISDIR: '本应是文件的位置上有一个文件夹，请移走后重试',
};

/** Returns a user-facing message, with friendly text for disk and permission errors. */
export function failureText(error: unknown): string {
  return FILE_FAILURES[errorCode(error) ?? ''] ?? errorMessage(error);
}
