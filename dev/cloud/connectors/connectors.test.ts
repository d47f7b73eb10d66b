/*
 * Exercises the connector services over real HTTP: the signature and file list of a pack, MCP
 * calls through the SDK client in both response formats, and the OAuth flow from registration to
 * refresh. The tests share one cloud and set its control directly to choose a format, skip the
 * consent page or expire tokens.
 */
import { createHash, verify } from 'node:crypto';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { devSiteUrl } from '#shared/connectors/dev-sites';
import { SITES, UNITS_TOKEN } from '../../connectors/samples.ts';
import { sharedCloud } from '../testing/shared-cloud.ts';
import { NOTES_RESOURCE } from './oauth-server.ts';

const cloud = sharedCloud();
const send = (url: string, init?: RequestInit) => fetch(devSiteUrl(url, cloud().sites), init);

test('a pack is signed with the trusted key and lists every file', async () => {
  const response = await fetch(new URL('/connector-packs/text-tools.zip', cloud().sites));
  // The two integrity entries are taken out first, because the release lists the other files and
  // not itself or its signature.
  const {
    '.integrity/release.json': release,
    '.integrity/release.sig': signature,
    ...files
  } = unzipSync(new Uint8Array(await response.arrayBuffer()));
  // A null algorithm leaves the digest to the key type, as Ed25519 requires.
  expect(verify(null, release!, cloud().connectorKey.trusted.publicKey, signature!)).toBe(true);
  const listed = Object.entries(files).map(([path, data]) => ({
    path,
    size: data.length,
    sha256: createHash('sha256').update(data).digest('hex'),
  }));
  // The arrays must agree in length and order, so an unlisted file in the archive fails the test
  // as surely as a wrong hash.
  expect(JSON.parse(Buffer.from(release!).toString())).toMatchObject({ id: 'text-tools', files: listed });
});

test.each(['json', 'events'] as const)('the reference client calls a tool and gets %s', async (format) => {
  cloud().control.connectors.mcp.format = format;
  const url = new URL(devSiteUrl(`${SITES.units}/mcp`, cloud().sites));
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(
    new StreamableHTTPClientTransport(url, { requestInit: { headers: { Authorization: `Bearer ${UNITS_TOKEN}` } } }),
  );
  // The server returns one tool per page, so the first page holds only "convert", and cursor "1"
  // points to the second tool.
  expect(await client.listTools()).toMatchObject({ tools: [{ name: 'convert' }], nextCursor: '1' });
  const result = await client.callTool({ name: 'convert', arguments: { value: 5, from: 'mi', to: 'km' } });
  // 5 mi is 5 × 1609.344 = 8046.72 m, and divided by 1000 that gives 8.04672 km.
  expect(result.content).toEqual([{ type: 'text', text: '{"value":8.04672,"unit":"km"}' }]);
  await client.close();
});

test('tokens need the PKCE verifier, and a refresh token works once', async () => {
  const { oauth } = cloud().control.connectors;
  // With "allow" the authorize request redirects at once, so no form has to be submitted.
  oauth.consent = 'allow';
  const post = async (path: string, body: string | URLSearchParams) =>
    (await (await send(SITES.login + path, { method: 'POST', body })).json()) as Record<string, string>;
  const redirect_uri = 'http://127.0.0.1:1/callback';
  const { client_id = '' } = await post('/register', JSON.stringify({ redirect_uris: [redirect_uri] }));
  const form = (fields: object) =>
    new URLSearchParams({ client_id, redirect_uri, resource: NOTES_RESOURCE, ...fields });
  // The challenge is always made from "verifier"; the argument is sent only to the token endpoint.
  // Signing in with "guessed" therefore gets a code but fails to redeem it.
  const signIn = async (code_verifier: string) => {
    const code_challenge = createHash('sha256').update('verifier').digest('base64url');
    const query = form({ response_type: 'code', code_challenge, code_challenge_method: 'S256' });
    // Following the redirect would lead to the callback address, where the test runs no server;
    // the code is read from the Location header instead.
    const { headers } = await send(`${SITES.login}/authorize?${query}`, { redirect: 'manual' });
    const code = new URL(headers.get('location')!).searchParams.get('code');
    return post('/token', form({ grant_type: 'authorization_code', code, code_verifier }));
  };
  const statusWith = async (token?: string) => {
    // "initialize" needs no session, so the status depends on the token alone.
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize' });
    return (await send(NOTES_RESOURCE, { method: 'POST', body, headers: { Authorization: `Bearer ${token}` } })).status;
  };

  expect(await signIn('guessed')).toEqual({ error: 'invalid_grant' });
  const { access_token, refresh_token } = await signIn('verifier');
  expect(await statusWith(access_token)).toBe(200);
  // Access tokens carry the generation in which they were issued, so this expires them at once.
  // Refresh tokens carry none and still work.
  oauth.accessGeneration++;
  expect(await statusWith(access_token)).toBe(401);
  const refresh = () => post('/token', form({ grant_type: 'refresh_token', refresh_token }));
  expect(await statusWith((await refresh()).access_token)).toBe(200);
  // The first refresh removed the token from the stored list, so sending the same one again is
  // refused.
  expect(await refresh()).toEqual({ error: 'invalid_grant' });
});
