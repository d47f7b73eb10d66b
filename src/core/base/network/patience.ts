import { throwTimeout, withTimeout } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';

/** Long enough for nearly every reply of a service that works. */
const BRIEF_MS = 500;

/**
 * Limits the user's wait for replies that a turn can do without. After a timeout, later calls wait only briefly, until
 * the service has replied to one of them. A refusal may still come after the wait, so the caller must act on it then.
 */
export class Patience {
  #isSilent = false;

  /** Rejects with the code "TIMEOUT" if the wait is cut short. The call itself goes on. */
  wait<T>(call: Promise<T>): Promise<T> {
    const reply = this.#isSilent ? withTimeout(call, BRIEF_MS, throwTimeout('服务刚才没有响应，不再久等')) : call;
    call.then(
      () => (this.#isSilent = false),
      (error: unknown) => (this.#isSilent = errorCode(error) === 'TIMEOUT'),
    );
    return reply;
  }
}
