// Loaded before each test file.
import { vi } from 'vitest';

const TIMEOUT_MS = 15_000;

/** `expect.poll` has its timeout in the configuration. These two know only their default of one second. */
for (const name of ['waitFor', 'waitUntil']) {
  const wait = vi[name];
  vi[name] = (condition, options) =>
    wait(condition, typeof options === 'number' ? options : { timeout: TIMEOUT_MS, ...options });
}
