import { errorCode, errorMessage } from '#shared/lib/errors';

const CONNECT_ERRORS = new Set([
  'ETIMEDOUT',
  'ESOCKETTIMEDOUT',
  'ECONNREFUSED',
  'ECONNRESET',
  'ENOTFOUND',
  'EHOSTUNREACH',
  'EAI_AGAIN',
  'ENETUNREACH',
]);

/** Whether no connection came about, so that another way to the same service is worth a try. */
export function isConnectError(error: unknown): boolean {
  if (CONNECT_ERRORS.has(errorCode(error) ?? '')) return true;
  return /socket hang up|connect timed? ?out/i.test(errorMessage(error));
}
