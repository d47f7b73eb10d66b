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

/** Whether the connection itself failed, so that retrying over another route may help. */
export function isConnectError(error: unknown): boolean {
  if (CONNECT_ERRORS.has(errorCode(error) ?? '')) return true;
  return /socket hang up|connect timed? ?out/i.test(errorMessage(error));
}
