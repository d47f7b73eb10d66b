/*
 * Pins down which addresses count as the login callback and what each of them yields, for the
 * state "s" and a redirect URI on port 28765.
 */
import { expect, test } from 'vitest';
import { parseAuthCallbackUrl } from './authorization.ts';

// An error wins over a code in the same address, and is reported even without a state. A wrong
// scheme, host, port or path gives null, as does text that is no URL.
test.each([
  ['http://127.0.0.1:28765/callback?code=c&state=s', { kind: 'code', code: 'c' }],
  ['http://localhost:28765/callback?code=c&state=s', { kind: 'code', code: 'c' }],
  ['http://127.0.0.1:28765/callback?code=c&state=s&error=denied', { kind: 'error', error: 'denied' }],
  ['http://127.0.0.1:28765/callback?error_description=why', { kind: 'error', error: 'why' }],
  ['http://127.0.0.1:28765/callback?state=s', { kind: 'error', error: '回调缺少 code' }],
  ['http://127.0.0.1:28765/callback?code=c&state=other', { kind: 'state-mismatch' }],
  ['https://127.0.0.1:28765/callback?code=c&state=s', null],
  ['http://example.com:28765/callback?code=c&state=s', null],
  ['http://127.0.0.1:1/callback?code=c&state=s', null],
  ['http://127.0.0.1:28765/other?code=c&state=s', null],
  ['no address', null],
])('parses the callback %s', (address, expected) => {
  expect(parseAuthCallbackUrl(address, 's', 'http://127.0.0.1:28765/callback')).toEqual(expected);
});
