const FIRST_PAUSE_MS = 400;
const LONGEST_PAUSE_MS = 30_000;
/** Over 12 seconds, because the network needs some time to come back after a sleep. */
const RETRIES = 5;
/** About five minutes, which a transfer spends in a tunnel. */
const RETRIES_IN_OUTAGE = 15;

/**
 * Returns how long to wait after a failure, or undefined to give up. `isOutage` means that a transfer which had already
 * reached the service has lost the network.
 */
export function retryPause(earlierFailures: number, isOutage: boolean): number | undefined {
  if (earlierFailures >= (isOutage ? RETRIES_IN_OUTAGE : RETRIES)) return undefined;
  return Math.min(FIRST_PAUSE_MS * 2 ** earlierFailures, LONGEST_PAUSE_MS);
}
