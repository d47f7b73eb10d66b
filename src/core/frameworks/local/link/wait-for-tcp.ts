import { createConnection } from 'node:net';
import { delay } from '#shared/lib/async';

const ATTEMPT_TIMEOUT_MS = 1_500;
const PAUSE_MS = 400;

/** Waits for a listener on a loopback port. Returns false on timeout, or once it is no longer expected. */
export async function waitForTcp(port: number, timeoutMs: number, isExpected: () => boolean): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (isExpected() && performance.now() < deadline) {
    if (await isListening(port)) return true;
    await delay(PAUSE_MS);
  }
  return false;
}

function isListening(port: number): Promise<boolean> {
  const socket = createConnection({ host: '127.0.0.1', port, timeout: ATTEMPT_TIMEOUT_MS });
  return new Promise<boolean>((resolve) => {
    socket.once('connect', () => resolve(true));
    socket.once('timeout', () => resolve(false));
    socket.on('error', () => resolve(false));
  }).finally(() => socket.destroy());
}
