import type { Result } from '#shared/bridge/app';
import { failureText } from '#shared/lib/errors';

/** Converts the operation's outcome to a `Result` whose error message can be shown to the user. */
export async function resultOf(operation: Promise<unknown>): Promise<Result> {
  try {
    await operation;
    return { ok: true };
  } catch (error) {
    return { ok: false, error: failureText(error) };
  }
}
