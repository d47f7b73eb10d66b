import { ZarnError, errorCode, failureText } from '#shared/lib/errors';

/** A sign-in or a status check that failed. */
export class ConnectorLifecycleError extends ZarnError {}

/** A program that could not be run to its end. A non-zero exit code is not such an error. */
export class ConnectorProcessError extends ZarnError {}

/** Throws an error whose message is shown to the user as it is. */
export function refuse(message: string): never {
  throw new ZarnError(message, 'CONNECTOR_REFUSED');
}

function isSystemError(error: unknown): boolean {
  return error instanceof Error && 'syscall' in error;
}

/** Whether a file could not be read, say while a virus scanner holds it. That says nothing about its content. */
export function isReadFailure(error: unknown): boolean {
  return isSystemError(error) && !['ENOENT', 'ENOTDIR', 'EISDIR'].includes(errorCode(error) ?? '');
}

/** Replaces the text of an error from the system or a library with a sentence for the user. */
export function throwReadable(error: unknown): never {
  if (error instanceof ZarnError) throw error;
  const text = failureText(error);
  if (!isSystemError(error) && /\p{Script=Han}/u.test(text)) throw error;
  // A system error's own message may contain Chinese too, in a path.
  const isExplained = isSystemError(error) && text !== (error as Error).message;
  const code = errorCode(error);
  const message = isExplained ? text : `连接器操作未完成，请检查网络和磁盘后重试${code ? `（${code}）` : ''}`;
  throw new ZarnError(message, 'CONNECTOR_OPERATION_FAILED', { cause: error });
}
