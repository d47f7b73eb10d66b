import { errorMessage } from '#shared/lib/errors';

/** What a second try would only meet again. */
const FINAL_FAILURE = /HTTP [45]\d\d|超时|ECONN|ENOTFOUND|EAI_AGAIN/i;

/** Asks a service again at once when the first answer was lost by chance, as by a dropped connection. */
export async function tryTwice<T>(ask: () => Promise<T>): Promise<T> {
  try {
    return await ask();
  } catch (error) {
    if (FINAL_FAILURE.test(errorMessage(error))) throw error;
    return ask();
  }
}
