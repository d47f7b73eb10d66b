/*
 * Exercises sign-in, token exchange, restart and the control endpoint through requests to a
 * running cloud. The helpers walk the PKCE flow: one signs in and takes the code from the
 * redirect, another posts a form to the token endpoint, and a third builds the matching exchange
 * form, with overrides for the cases that must fail.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { type Cloud, startCloud } from './cloud.ts';
import { sharedCloud } from './testing/shared-cloud.ts';

const cloud = sharedCloud();

const VERIFIER = 'a verifier that only the client knows';

/** Signs in and returns the authorization code. */
async function obtainCode({ services }: Cloud): Promise<string> {
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: services.clientId,
    redirect_uri: services.redirectUri,
    scope: services.userScope,
    code_challenge: createHash('sha256').update(VERIFIER).digest('base64url'),
    code_challenge_method: 'S256',
    state: 'state',
  });
  const body = new URLSearchParams({ choice: 'sign-in' });
  const page = `${services.zones.prod.authorize}?${query}`;
  // The redirect is not followed, because the code is read from its Location header and nothing
  // needs to listen at the callback address.
  const response = await fetch(page, { method: 'POST', body, redirect: 'manual' });
  return new URL(response.headers.get('location')!).searchParams.get('code')!;
}

async function requestToken({ services }: Cloud, form: Record<string, string>): Promise<Record<string, unknown>> {
  // The form is spread last, so a case can replace the client ID.
  const body = new URLSearchParams({ client_id: services.clientId, ...form });
  // The port also accepts plain HTTP, so this test doesn't need to trust the CA.
  const response = await fetch(services.zones.prod.token.replace('https:', 'http:'), { method: 'POST', body });
  return (await response.json()) as Record<string, unknown>;
}

/**
 * This is a function so that cloud() is asked when a test runs and not while the file loads.
 */
const exchange = (code: string, more: Record<string, string> = {}) => ({
  grant_type: 'authorization_code',
  code,
  code_verifier: VERIFIER,
  redirect_uri: cloud().services.redirectUri,
  ...more,
});

test.each([
  ['another verifier', { code_verifier: 'guessed' }],
  ['another redirect URI', { redirect_uri: 'http://127.0.0.1:1/' }],
  ['another client', { client_id: 'somebody' }],
])('a code is rejected with %s', async (_case, difference) => {
  // A fresh code for each case leaves the one changed field as the reason for the rejection.
  const response = await requestToken(cloud(), exchange(await obtainCode(cloud()), difference));
  expect(response).toHaveProperty('error');
  expect(response).not.toHaveProperty('access_token');
});

test('a code works only once, and its refresh token and the CA survive a restart', async () => {
  const code = await obtainCode(cloud());
  const tokens = await requestToken(cloud(), exchange(code));
  expect(tokens).toMatchObject({ token_type: 'Bearer', scope: cloud().services.userScope });
  expect(await requestToken(cloud(), exchange(code))).toMatchObject({ error: 'invalid_grant' });

  const authority = await readFile(cloud().caFile, 'utf8');
  // A second cloud on the same folder plays the restart. It listens on a port of its own, so the
  // first can keep running.
  const again = await startCloud({ dir: cloud().dir });
  const refresh = { grant_type: 'refresh_token', refresh_token: String(tokens.refresh_token) };
  expect(await requestToken(again, refresh)).toHaveProperty('access_token');
  expect(await readFile(again.caFile, 'utf8')).toBe(authority);
  await again.close();
});

test('the control endpoint changes a running cloud', async () => {
  const control = new URL('/control', cloud().services.zones.prod.authorize);
  await fetch(control, { method: 'POST', body: JSON.stringify({ failNext: { '/oauth2/v3/token': 503 } }) });
  // The planned failure covers one request. The first call uses it up, and the second is processed
  // normally and rejected for its missing fields.
  const responses = [await requestToken(cloud(), {}), await requestToken(cloud(), {})];
  expect(responses).toMatchObject([{ error: 'temporarily_unavailable' }, { error: 'invalid_request' }]);
});
