/*
 * Runs the OAuth flow that guards the notes: a client registers, gets a code through the consent
 * step, and trades it for an access and a refresh token. Registered clients and refresh tokens are
 * written to a file, while codes and access tokens live only in memory. The notes endpoint calls
 * accepts for its bearer tokens.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { SITES } from '../../connectors/samples.ts';
import { readForm, readJson, requestUrl, sendHtml, sendJson } from '../http.ts';
import { errorPage } from '../sign-in-page.ts';
import { Stored } from '../stored.ts';
import { serveConsent } from './consent.ts';
import type { OAuthControl } from './control.ts';

/**
 * The resource that clients must name both when they authorize and when they request tokens.
 */
export const NOTES_RESOURCE = `${SITES.notes}/mcp`;
const ACCESS_TOKEN_SECONDS = 3600;

interface Registrations {
  clients: { id: string; redirectUris: unknown[] }[];
  refreshTokens: { token: string; clientId: string }[];
}

/** The authorization server of the notes: registration, PKCE, resource indicators and rotating refresh tokens. */
export class OAuthServer {
  readonly #control: () => OAuthControl;
  readonly #stored: Stored<Registrations>;
  /** The query of the authorization request, by code. */
  readonly #codes = new Map<string, URLSearchParams>();
  /**
   * Held in memory only, so a restart invalidates all access tokens, and clients have to use their
   * refresh token.
   */
  readonly #accessTokens = new Map<string, { expiresAt: number; generation: number }>();

  constructor(dir: string, control: () => OAuthControl) {
    this.#control = control;
    this.#stored = new Stored<Registrations>(join(dir, 'connector-oauth.json'), { clients: [], refreshTokens: [] });
  }

  /**
   * A token must be known, unexpired and of the current generation. One issued in generation 0 is
   * refused as soon as the control says 1.
   */
  accepts(accessToken: string): boolean {
    const issued = this.#accessTokens.get(accessToken);
    return !!issued && issued.expiresAt > Date.now() && issued.generation === this.#control().accessGeneration;
  }

  async handle(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (path === '/.well-known/oauth-authorization-server') {
      sendJson(response, 200, {
        issuer: SITES.login,
        authorization_endpoint: `${SITES.login}/authorize`,
        token_endpoint: `${SITES.login}/token`,
        registration_endpoint: `${SITES.login}/register`,
        response_types_supported: ['code'],
        code_challenge_methods_supported: ['S256'],
      });
    } else if (path === '/register') {
      const registration = await readJson(request);
      // Flattening accepts a list or a single value. A missing field leaves [undefined], which
      // never equals the null that query.get returns for an absent parameter.
      const client = { id: randomUUID(), redirectUris: [registration.redirect_uris].flat() };
      this.#stored.value.clients.push(client);
      this.#stored.saveNow();
      sendJson(response, 201, { ...registration, client_id: client.id });
    } else if (path === '/authorize') {
      await this.#authorize(request, response);
    } else if (path === '/token') {
      this.#token(await readForm(request), response);
    } else {
      sendJson(response, 404, { error: 'not_found' });
    }
  }

  async #authorize(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const query = requestUrl(request).searchParams;
    const client = this.#stored.value.clients.find(({ id }) => id === query.get('client_id'));
    // An unregistered client or address gets an error page, not a redirect, because the browser
    // must not be sent to an address that nobody registered.
    if (!client?.redirectUris.includes(query.get('redirect_uri')))
      return sendHtml(response, errorPage('应用或回调地址未登记'), 400);
    const isValid =
      query.get('response_type') === 'code' &&
      query.get('code_challenge_method') === 'S256' &&
      query.get('resource') === NOTES_RESOURCE;
    if (!isValid) return sendHtml(response, errorPage('授权请求不完整'), 400);
    // Keeps the whole query under the code, because #spendCode later compares its challenge,
    // client and redirect address with the token request.
    const issueCode = () => {
      const code = randomUUID();
      this.#codes.set(code, query);
      return code;
    };
    await serveConsent({ service: '云便签', mode: this.#control().consent, issueCode }, request, response);
  }

  #token(form: URLSearchParams, response: ServerResponse): void {
    const control = this.#control();
    const grantType = form.get('grant_type') ?? '';
    // Checked before anything is spent, so a request for the wrong resource leaves the code or
    // refresh token usable.
    if (form.get('resource') !== NOTES_RESOURCE) return sendJson(response, 400, { error: 'invalid_target' });
    // An unknown grant type yields false and is answered with "invalid_grant", like a failed
    // check.
    const isGranted =
      grantType === 'refresh_token'
        ? this.#spendRefreshToken(form)
        : grantType === 'authorization_code' && this.#spendCode(form);
    if (!isGranted) return sendJson(response, 400, { error: 'invalid_grant' });

    const tokens = { access_token: `notes-access-${randomUUID()}`, refresh_token: `notes-refresh-${randomUUID()}` };
    const expiresAt = Date.now() + ACCESS_TOKEN_SECONDS * 1000;
    // With 3600 seconds, the token expires 3,600,000 ms from now, or earlier if the generation is
    // raised.
    this.#accessTokens.set(tokens.access_token, { expiresAt, generation: control.accessGeneration });
    this.#stored.value.refreshTokens.push({ token: tokens.refresh_token, clientId: form.get('client_id') ?? '' });
    // This save also records the removal of a spent refresh token, which #spendRefreshToken does
    // only in memory.
    this.#stored.saveNow();
    control.grants.push(grantType);
    sendJson(response, 200, {
      ...tokens,
      token_type: 'Bearer',
      expires_in: ACCESS_TOKEN_SECONDS,
      scope: 'notes',
    });
  }

  #spendCode(form: URLSearchParams): boolean {
    const code = form.get('code') ?? '';
    const asked = this.#codes.get(code);
    // Deleted before the checks, so one attempt uses up the code, even with a wrong verifier.
    this.#codes.delete(code);
    const challenge = createHash('sha256')
      .update(form.get('code_verifier') ?? '')
      .digest('base64url');
    // PKCE: the hash of the verifier must equal the challenge sent at authorization. For an
    // unknown code this comparison is already false, so asked is defined when the next line reads
    // it.
    return (
      asked?.get('code_challenge') === challenge &&
      ['client_id', 'redirect_uri'].every((name) => asked.get(name) === form.get(name))
    );
  }

  #spendRefreshToken(form: URLSearchParams): boolean {
    const { refreshTokens } = this.#stored.value;
    // The token must belong to the client that presents it; a mismatch leaves the list unchanged.
    const index = refreshTokens.findIndex(
      ({ token, clientId }) => token === form.get('refresh_token') && clientId === form.get('client_id'),
    );
    // Without this return, splice would take -1 as the last position and remove another client's
    // token.
    if (index < 0) return false;
    refreshTokens.splice(index, 1);
    return true;
  }
}
