import { errorMessage } from '#shared/lib/errors';

/** Failures that an immediate retry would not fix. */
const FINAL_FAILURE = /HTTP [45]\d\d|超时|ECONN|ENOTFOUND|EAI_AGAIN/i;

/** Retries once, immediately, after a transient failure such as a dropped connection. */
export async function tryTwice<T>(ask: () => Promise<T>): Promise<T> {
  try {
    return await ask();
  } catch (error) {
    if (FINAL_FAILURE.test(errorMessage(error))) throw error;
    return ask();
  }
}
