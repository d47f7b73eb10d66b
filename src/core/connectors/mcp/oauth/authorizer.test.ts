/*
 * Runs the OAuth sign-in through the driver against scripted replies. `setUp` can seed a stored
 * sign-in, answers `initialize` with 401 until the token "new" arrives, and replaces the browser
 * with a request to the callback. Since only `/token` hands out "new", a connect succeeds only
 * after a refresh or a full sign-in. The tests swap replies or settings, then check error codes,
 * the requests received or what was saved.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, test } from 'vitest';
import { fieldsOf } from '#shared/lib/fields';
import type { McpOAuthSettings, McpOAuthState } from '../../collaborators.ts';
import { memoryStore } from '../testing/local-servers.ts';
import { ENDPOINT, ORIGIN, type Reply, scriptedServer, status } from '../testing/scripted-server.ts';

/**
 * The well-known paths of the resource's and the authorization server's metadata, which also serve
 * as keys of the scripted replies.
 */
const RESOURCE = '/.well-known/oauth-protected-resource';
const METADATA = '/.well-known/oauth-authorization-server';
/**
 * Complete metadata that passes discovery; the failing cases below copy it and spoil one field.
 */
const SERVER = {
  issuer: ORIGIN,
  authorization_endpoint: `${ORIGIN}/authorize`,
  token_endpoint: `${ORIGIN}/token`,
  registration_endpoint: `${ORIGIN}/register`,
  code_challenge_methods_supported: ['S256'],
};
/**
 * The upper-case type makes the successful sign-ins also prove that it is compared without regard
 * to case. There is no lifetime and no refresh token in it.
 */
const TOKENS = { access_token: 'new', token_type: 'BEARER' };
/**
 * Builds a new `Response` per request, because a body can be read only once.
 */
const json = (value: object) => () => Response.json(value);

/** Plays the browser's redirect, with these parameters in place of the usual ones. */
function redirect(address: string, params: Record<string, string> = {}): Promise<Response> {
  const asked = new URL(address).searchParams;
  // `params` comes last, so it can replace the state or the code.
  const query = new URLSearchParams({ state: asked.get('state')!, code: 'c', ...params });
  return fetch(`${asked.get('redirect_uri')}?${query}`);
}

/**
 * Without `stored` the store stays empty and the driver must sign in. Even `{}` seeds a whole
 * sign-in, with the refused token "old" and the refresh token "r1".
 */
async function setUp(stored?: Partial<McpOAuthState>, settings: Partial<McpOAuthSettings> = {}) {
  const store = memoryStore();
  const signedIn = { resource: ENDPOINT, issuer: ORIGIN, clientId: 'me', redirectUri: '', scopes: [] };
  if (stored) await store.save({ ...signedIn, accessToken: 'old', refreshToken: 'r1', ...stored });
  const openAuthorizationUrl = async (address: string) => void (await redirect(address));
  const server = scriptedServer({ oauth: { store, openAuthorizationUrl, ...settings } });
  // Kept, because the replacement below passes requests with the new token on to it.
  const initialize = server.replies.initialize!;
  Object.assign(server.replies, {
    initialize: (request) =>
      request.headers.get('authorization') === 'Bearer new' ? initialize(request) : status(401)(),
    [RESOURCE]: json({ resource: ENDPOINT, authorization_servers: [ORIGIN] }),
    [METADATA]: json(SERVER),
    '/register': json({ client_id: 'registered' }),
    '/token': json(TOKENS),
  } satisfies Record<string, Reply>);
  return { ...server, saved: async () => fieldsOf(await store.load()) };
}

test('a token about to expire is not sent, and a refresh without a new refresh token keeps the old one', async () => {
  // The 20 seconds left are less than the authorizer's margin of 30, so "old" already counts as
  // expired.
  const { driver, received, saved } = await setUp({ expiresAt: Date.now() + 20_000 });
  await driver.connect();
  expect(received[0]!.headers.has('authorization')).toBe(false);
  // The reply named no lifetime, so the old expiry must go, or the new token would be held back
  // too.
  expect(await saved()).toMatchObject({ accessToken: 'new', refreshToken: 'r1', expiresAt: undefined });
});

test('a call that is cancelled during a refresh still saves the rotated token', async () => {
  const { driver, replies, saved } = await setUp({});
  const caller = new AbortController();
  replies['/token'] = () => {
    // The cancel comes when the server has already received "r1" and is about to answer with "r2".
    caller.abort();
    return Response.json({ ...TOKENS, refresh_token: 'r2' });
  };
  await expect(driver.connect({ signal: caller.signal })).rejects.toMatchObject({ code: 'MCP_ABORTED' });
  // Polled, because the connect may reject before the refresh, which the caller can't abort, has
  // saved its result.
  await expect.poll(saved).toMatchObject({ refreshToken: 'r2' });
});

// A stored sign-in for another resource is never loaded, and one from another issuer is dropped
// after discovery. Either way no refresh token is left to send.
test.each([{ resource: `${ORIGIN}/other` }, { issuer: 'https://other.mcp.test' }])(
  'the refresh token of %j is never sent',
  async (stored) => {
    const { driver, names } = await setUp(stored);
    await expect(driver.connect()).rejects.toMatchObject({ code: 'AUTH_REQUIRED' });
    expect(names()).not.toContain('/token');
  },
);

test('a refused refresh opens the browser only in an interactive connect', async () => {
  const { driver, replies, names } = await setUp({});
  // Tells the two grants apart by the body: the refresh is refused, the browser's code is
  // accepted.
  replies['/token'] = ({ body }) => (body.includes('refresh_token') ? status(400)() : Response.json(TOKENS));
  await expect(driver.connect()).rejects.toMatchObject({ code: 'AUTH_REQUIRED' });
  await driver.connect({ interactive: true });
  // The client id "me" outlives the refused refresh, so no new registration is needed.
  expect(names()).not.toContain('/register');
});

test('a failing token server does not count as a refusal, so the sign-in is kept', async () => {
  const { driver, replies } = await setUp({});
  replies['/token'] = status(503);
  await expect(driver.connect()).rejects.toMatchObject({ code: 'MCP_HTTP_ERROR', status: 503 });
  replies['/token'] = json(TOKENS);
  // Not interactive, so it can succeed only if "r1" survived the 503.
  await driver.connect();

  // Fetches the listing while the server still answers, so the call below needs only `tools/call`.
  await driver.listTools();
  replies['tools/call'] = status(401);
  replies['/token'] = status(503);
  const error: unknown = await driver.callTool('echo', {}).catch((reason: unknown) => reason);
  // A 503 on a sent call would normally bring the warning that the action may have been done. Here
  // the service had refused the call with 401 first, so the plain text stays.
  expect(String(error)).toContain('请求失败，请重试（MCP_HTTP_ERROR 503）');
});

// Each row replaces one reply of a sign-in that otherwise works. `%#` adds the row's index, since
// some rows share both name and code.
test.each<[string, string, Reply]>([
  [
    'initialize',
    'UNTRUSTED_ENDPOINT',
    status(401, { 'WWW-Authenticate': 'Bearer resource_metadata="https://a.example"' }),
  ],
  [METADATA, 'OAUTH_DISCOVERY_FAILED', status(500)],
  [METADATA, 'OAUTH_DISCOVERY_FAILED', json({ ...SERVER, issuer: `${ORIGIN}/other` })],
  [METADATA, 'OAUTH_DISCOVERY_FAILED', json({ ...SERVER, code_challenge_methods_supported: ['plain'] })],
  [METADATA, 'UNTRUSTED_ENDPOINT', json({ ...SERVER, authorization_endpoint: 'https://a.example' })],
  [METADATA, 'OAUTH_CLIENT_REQUIRED', json({ ...SERVER, registration_endpoint: '' })],
  ['/token', 'INVALID_SERVER_RESPONSE', json({ ...TOKENS, access_token: 'a b' })],
  ['/token', 'INVALID_SERVER_RESPONSE', json({ ...TOKENS, token_type: 'mac' })],
])('a bad reply to %s fails the sign-in with %s (%#)', async (name, code, reply) => {
  const { driver, replies, saved } = await setUp();
  replies[name] = reply;
  await expect(driver.connect({ interactive: true })).rejects.toMatchObject({ code });
  // A sign-in that fails on the way leaves nothing behind in the store.
  expect(await saved()).toEqual({});
});

test('the callback ignores a wrong state, ends on an error, and then closes', async () => {
  const statuses: number[] = [];
  let opened = '';
  const { driver } = await setUp(undefined, {
    async openAuthorizationUrl(address) {
      opened = address;
      // The 43 characters of the wrong state take 129 bytes in UTF-8, so its length differs by how
      // it is counted. The last attempt still carries the code "c", and the error wins over it.
      const attempts: Record<string, string>[] = [{ state: '界'.repeat(43) }, { code: '' }, { error: 'access_denied' }];
      for (const params of attempts) statuses.push((await redirect(address, params)).status);
    },
  });
  await expect(driver.connect({ interactive: true })).rejects.toMatchObject({ code: 'AUTH_CANCELLED' });
  // The two refused requests must leave the callback waiting, or the third would get no answer.
  expect(statuses).toEqual([400, 400, 200]);
  await expect(redirect(opened)).rejects.toThrow('fetch failed');
});

test('an issuer with a path is discovered through the root resource document', async () => {
  const { driver, replies, saved } = await setUp();
  const issuer = `${ORIGIN}/tenant`;
  replies[RESOURCE] = json({ resource: ENDPOINT, authorization_servers: [issuer] });
  // For an issuer with a path, the well-known part goes between host and path. The trailing slash
  // must not make it a different issuer.
  replies[`${METADATA}/tenant`] = json({ ...SERVER, issuer: `${issuer}/` });
  await driver.connect({ interactive: true });
  expect(await saved()).toMatchObject({ issuer });
});

test('a registered client keeps its callback port, and fails while that is taken', async () => {
  const holder = createServer().listen(0, '127.0.0.1');
  await once(holder, 'listening');
  const redirectUri = `http://127.0.0.1:${(holder.address() as AddressInfo).port}/callback`;
  // Without a refresh token the connect has to open the callback, on the port that `holder`
  // occupies.
  const { driver, saved } = await setUp({ redirectUri, refreshToken: undefined });
  // Frees the port once the connect has settled, so that the second one can listen on it.
  const connecting = driver.connect({ interactive: true }).finally(() => once(holder.close(), 'close'));
  await expect(connecting).rejects.toMatchObject({ code: 'CALLBACK_UNAVAILABLE' });
  await driver.connect({ interactive: true });
  expect(await saved()).toMatchObject({ redirectUri, accessToken: 'new' });
});

test('a sign-in whose page cannot be opened fails at once', async () => {
  const { driver } = await setUp(undefined, { openAuthorizationUrl: () => Promise.reject(new Error('no browser')) });
  await expect(driver.connect({ interactive: true })).rejects.toMatchObject({ code: 'BROWSER_UNAVAILABLE' });
});

test('the wait for the browser times out', async () => {
  // The page opens but nobody follows the redirect, so only the limit of 10 ms ends the wait.
  const { driver } = await setUp(undefined, { callbackTimeoutMs: 10, openAuthorizationUrl: async () => {} });
  await expect(driver.connect({ interactive: true })).rejects.toMatchObject({ code: 'AUTH_TIMEOUT' });
});
