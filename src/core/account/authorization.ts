/*
 * Builds the address that starts an OAuth login by authorization code with PKCE, and reads the
 * address that the browser is sent back to. Nothing is remembered here between the two steps. The
 * caller keeps the stage, passes its state to parseAuthCallbackUrl and sends its verifier with the
 * code exchange.
 */
import { createHash, randomBytes } from 'node:crypto';
import { OAUTH_ACCESS_TYPE, PKCE_METHOD } from '#shared/account/protocol';
import type { AccountServices } from './services.ts';

/** One authorization request. */
export interface LoginStage {
  authorizeUrl: string;
  /**
   * The callback must repeat this random value, which ties it to this request.
   */
  expectedState: string;
  /** PKCE verifier, sent with the code exchange. */
  codeVerifier: string;
}

export function createLoginStage(services: AccountServices, scope: string): LoginStage {
  // 48 bytes make 64 base64url characters, within the 43 to 128 that PKCE allows.
  const codeVerifier = randomBytes(48).toString('base64url');
  const expectedState = randomBytes(16).toString('hex');
  // Only the hash appears in the address. The verifier itself stays with the caller until the
  // exchange.
  const codeChallenge = createHash('sha256').update(codeVerifier).digest('base64url');
  const authorizeUrl = buildAuthorizeUrl(services, { scope, codeChallenge, state: expectedState });
  return { authorizeUrl, expectedState, codeVerifier };
}

function buildAuthorizeUrl(
  services: Pick<AccountServices, 'authorize' | 'clientId' | 'redirectUri'>,
  request: { scope: string; codeChallenge: string; state: string },
): string {
  const query = new URLSearchParams({
    response_type: 'code',
    access_type: OAUTH_ACCESS_TYPE,
    client_id: services.clientId,
    redirect_uri: services.redirectUri,
    scope: request.scope,
    code_challenge: request.codeChallenge,
    code_challenge_method: PKCE_METHOD,
    state: request.state,
    display: 'page',
  });
  // The configured address must have no query of its own, as the "?" is added here.
  return `${services.authorize}?${query}`;
}

export type AuthCallback =
  | { kind: 'code'; code: string }
  | { kind: 'error'; error: string }
  | { kind: 'state-mismatch' };

/** Parses the result from a callback URL. Returns null if the URL is not the redirect URI. */
export function parseAuthCallbackUrl(address: string, expectedState: string, redirectUri: string): AuthCallback | null {
  // The URL constructor throws on text that is no URL, so that case is turned into null first.
  const callback = URL.canParse(address) ? new URL(address) : null;
  const expected = new URL(redirectUri);
  // Both loopback names are accepted, whichever of them the redirect URI uses; port and path must
  // match it exactly.
  const isCallback =
    callback?.protocol === 'http:' &&
    ['127.0.0.1', 'localhost'].includes(callback.hostname) &&
    callback.port === expected.port &&
    callback.pathname === expected.pathname;
  if (!isCallback) return null;

  const query = callback.searchParams;
  // With `||`, an empty `error` falls through to the description.
  const error = query.get('error') || query.get('error_description');
  if (error) return { kind: 'error', error };
  const code = query.get('code');
  if (!code) return { kind: 'error', error: '回调缺少 code' };
  // The state is compared last, so a callback with an error or without a code is reported as such,
  // whatever its state.
  return query.get('state') === expectedState ? { kind: 'code', code } : { kind: 'state-mismatch' };
}
