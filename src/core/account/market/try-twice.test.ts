/*
 * Counts how often a request that keeps failing is attempted, and checks that its error reaches
 * the caller unchanged.
 */
import { expect, test, vi } from 'vitest';
import { HttpStatusError } from '#core/base';
import { ZarnError } from '#shared/lib/errors';
import { tryTwice } from './try-twice.ts';

// The dropped connection is retried although its code is ECONNRESET, because only the message is
// searched for such names.
test.each([
  ['a dropped connection', 2, Object.assign(new Error('socket hang up'), { code: 'ECONNRESET' })],
  ['an unreachable host', 1, new Error('getaddrinfo ENOTFOUND market.example')],
  ['a timeout', 1, new ZarnError('too slow', 'TIMEOUT')],
  ['a server error', 1, new HttpStatusError('unavailable', 503)],
])('%s leads to %i attempts', async (_case, attempts, error) => {
  const request = vi.fn(() => Promise.reject(error));
  await expect(tryTwice(request)).rejects.toBe(error);
  expect(request).toHaveBeenCalledTimes(attempts);
});
