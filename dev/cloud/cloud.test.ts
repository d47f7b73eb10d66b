import { createHash } from 'node:crypto';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Cloud, startCloud } from './cloud.ts';

let dir: string;
let cloud: Cloud;

beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), 'cloud-'));
  cloud = await startCloud({ dir });
});
afterAll(async () => {
  await cloud.close();
  await rm(dir, { recursive: true, force: true });
});

const VERIFIER = 'a verifier that only the client knows';

/** Signs in on the page and answers the code. */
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
  const answer = await fetch(page, { method: 'POST', body, redirect: 'manual' });
  return new URL(answer.headers.get('location')!).searchParams.get('code')!;
}

async function askForToken({ services }: Cloud, form: Record<string, string>): Promise<Record<string, unknown>> {
  const body = new URLSearchParams({ client_id: services.clientId, ...form });
  // The port answers plain HTTP too, which spares this test the authority.
  const answer = await fetch(services.zones.prod.token.replace('https:', 'http:'), { method: 'POST', body });
  return (await answer.json()) as Record<string, unknown>;
}

const exchange = (code: string, more: Record<string, string> = {}) => ({
  grant_type: 'authorization_code',
  code,
  code_verifier: VERIFIER,
  redirect_uri: cloud.services.redirectUri,
  ...more,
});

test.each([
  ['another verifier', { code_verifier: 'guessed' }],
  ['another redirect URI', { redirect_uri: 'http://127.0.0.1:1/' }],
  ['another client', { client_id: 'somebody' }],
])('a code is worth nothing with %s', async (_case, difference) => {
  const answer = await askForToken(cloud, exchange(await obtainCode(cloud), difference));
  expect(answer).toHaveProperty('error');
  expect(answer).not.toHaveProperty('access_token');
});

test('a code serves once; its refresh token also serves after a new start under the same authority', async () => {
  const code = await obtainCode(cloud);
  const tokens = await askForToken(cloud, exchange(code));
  expect(tokens).toMatchObject({ token_type: 'Bearer', scope: cloud.services.userScope });
  expect(await askForToken(cloud, exchange(code))).toMatchObject({ error: 'invalid_grant' });

  const authority = await readFile(cloud.caFile, 'utf8');
  const again = await startCloud({ dir });
  const refresh = { grant_type: 'refresh_token', refresh_token: String(tokens.refresh_token) };
  expect(await askForToken(again, refresh)).toHaveProperty('access_token');
  expect(await readFile(again.caFile, 'utf8')).toBe(authority);
  await again.close();
});

test('a running cloud takes orders', async () => {
  const control = new URL('/control', cloud.services.zones.prod.authorize);
  await fetch(control, { method: 'POST', body: JSON.stringify({ failNext: { '/oauth2/v3/token': 503 } }) });
  const answers = [await askForToken(cloud, {}), await askForToken(cloud, {})];
  expect(answers).toMatchObject([{ error: 'temporarily_unavailable' }, { error: 'invalid_request' }]);
});
