import type { Owner } from '#core/base';
import { withTimeout } from '#shared/lib/async';

const APP_QUIT_CLEANUP_TIMEOUT_MS = 10_000;

/** Disposes everything, with a timeout so that a hung service can't keep the process alive. */
export async function quitWithin(owner: Owner, timeoutMs = APP_QUIT_CLEANUP_TIMEOUT_MS): Promise<void> {
  await withTimeout(owner.dispose(), timeoutMs, () => undefined);
}
