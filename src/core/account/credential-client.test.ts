import { expect, test } from 'vitest';
import { extractCredential } from './credential-client.ts';

test.each([
  [{ credentialResult: { businessCredential: 'a', validTime: 9 }, data: { credential: 'b' } }, 'a', 9],
  [{ credentialResult: 'text', data: { credential: 'b' }, credential: 'c' }, 'b', undefined],
  [{ data: null, credential: 'c', validTime: 0 }, 'c', undefined],
])('extracts the credential from %j', (response, credential, validTimeSec) => {
  expect(extractCredential(response)).toEqual({ credential, validTimeSec });
});
