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

/** Whether there was no connection yet, so that nothing of the request can have been sent. */
export function isUnsent(error: unknown): boolean {
  const { errors, syscall } = Object(error) as { errors?: unknown[]; syscall?: string };
  // One error for each of the host's addresses.
  if (errors) return errors.every(isUnsent);
  return syscall === 'connect' || syscall === 'getaddrinfo';
}

/** Whether the connection itself failed, so that retrying over another route may help. */
export function isConnectError(error: unknown): boolean {
  if (CONNECT_ERRORS.has(errorCode(error) ?? '')) return true;
  return /socket hang up|connect timed? ?out/i.test(errorMessage(error));
}
