/*
 * Checks that secret values are replaced by their length while other fields stay readable.
 */
import { expect, test } from 'vitest';
import { maskSecretsInText } from './secret-text.ts';

test('masks secrets in JSON, form data and URLs', () => {
  const json = '{"access_token": "abc", "Authorization":"Bearer abc", "scope":"s"}';
  expect(maskSecretsInText(json)).toBe('{"access_token": "***_3", "Authorization":"***_10", "scope":"s"}');
  expect(maskSecretsInText('code=abc&scope=s&refresh_token=abcd')).toBe('code=***_3&scope=s&refresh_token=***_4');
  // "zipcode" ends in a secret key but stays, as a key must follow "?", "&", a space or the start.
  expect(maskSecretsInText('https://host/?code_verifier=abc&zipcode=1')).toBe(
    'https://host/?code_verifier=***_3&zipcode=1',
  );
});
