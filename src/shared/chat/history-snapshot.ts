import { errorCode, errorMessage } from '../lib/errors.ts';

/** Whether a history request failed because the history behind its cursor was rewritten. */
export function isHistorySnapshotChangedError(error: unknown): boolean {
  return /snapshot|history.*(?:changed|rewritten)|stale.*cursor/i.test(`${errorCode(error)} ${errorMessage(error)}`);
}
