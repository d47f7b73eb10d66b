import { HttpStatusError } from '#core/base';
import { errorCode, errorMessage } from '#shared/lib/errors';

/** Node's errors are matched by message: "socket hang up" also has the code ECONNRESET, but is worth a retry. */
const UNREACHABLE = /ECONN|ENOTFOUND|EAI_AGAIN/i;

/** Retries once, immediately, after a transient failure such as a dropped connection. */
export async function tryTwice<T>(request: () => Promise<T>): Promise<T> {
  try {
    return await request();
  } catch (error) {
    if (!isTransient(error)) throw error;
    return request();
  }
}

function isTransient(error: unknown): boolean {
  if (error instanceof HttpStatusError) return error.status < 400;
  return errorCode(error) !== 'TIMEOUT' && !UNREACHABLE.test(errorMessage(error));
}
