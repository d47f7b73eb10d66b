import { get } from 'node:http';
import { delay } from '#shared/lib/async';

const PROBE_TIMEOUT_MS = 3_000;
const PROBE_PAUSE_MS = 3_000;
const START_TIMEOUT_MS = 90_000;

/** Whether the agent server responds on its port. */
export function isUp(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const options = { host: '127.0.0.1', port, agent: false, signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) };
    get(options, (response) => {
      resolve((response.statusCode ?? 500) < 500);
      response.destroy();
    }).on('error', () => resolve(false));
  });
}

/** Returns false on timeout or when the signal aborts. */
export async function waitForUp(port: number, signal: AbortSignal): Promise<boolean> {
  const deadline = performance.now() + START_TIMEOUT_MS;
  while (!signal.aborted && performance.now() < deadline) {
    if (await isUp(port)) return true;
    await delay(PROBE_PAUSE_MS, signal).catch(() => undefined);
  }
  return false;
}
