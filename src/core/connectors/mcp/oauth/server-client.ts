/*
 * Finds the authorization server behind an MCP endpoint, registers a client with it and trades
 * grants for tokens. The metadata that `discover` returns is the input of `register` and `token`,
 * so discovery has to come first. Requests go through `#json`, which limits the size of the reply
 * and turns a refusal into the error code its caller chose. The class keeps only settings: `token`
 * takes the known OAuth state and returns a new one, which the caller has to keep.
 */
import { type Fields, isFields } from '#shared/lib/fields';
import { ConnectorMcpError, type McpOAuthSettings, type McpOAuthState } from '../../collaborators.ts';
import { readBody } from '../body.ts';
import { type McpErrorCode, fail } from '../errors.ts';
import { type FetchSafe, createFetchSafe, discard, validateConnectorMcpUrl } from '../http.ts';
import { MAX_SECRET_LENGTH, type McpSettings } from '../settings.ts';
import { hasControlCharacter, isText, isWord } from '../values.ts';

const RESOURCE_PATH = '/.well-known/oauth-protected-resource';

export interface OAuthMetadata {
  issuer: string;
  authorization_endpoint: string;
  token_endpoint: string;
  registration_endpoint?: string;
}

export type OAuthClient = Pick<McpOAuthState, 'clientId' | 'clientSecret'>;
/**
 * What is known before a token reply. `token` adds the access token and the scopes.
 */
type BaseState = Omit<McpOAuthState, 'accessToken' | 'scopes'>;

const withoutSlash = (text: string) => text.replace(/\/$/, '');

export function isSameIssuer(a: string, b: string): boolean {
  return withoutSlash(a) === withoutSlash(b);
}

/** The requests to an authorization server: discovery, client registration and tokens. */
export class AuthorizationServerClient {
  readonly #settings: McpSettings;
  readonly #oauth: McpOAuthSettings;
  readonly #domains: string[];
  readonly #fetchSafe: FetchSafe;

  constructor(settings: McpSettings, oauth: McpOAuthSettings) {
    this.#settings = settings;
    this.#oauth = oauth;
    // A list in the OAuth settings replaces the general one and doesn't extend it.
    this.#domains = oauth.allowedDomains ?? settings.allowedDomains;
    this.#fetchSafe = createFetchSafe(settings.fetcher, this.#domains);
  }

  async discover(challenge: string, signal: AbortSignal): Promise<OAuthMetadata> {
    // The issuer and the endpoints can come from fetched documents, so each is checked against the
    // domain list before it is used.
    const trusted = (url: unknown) => validateConnectorMcpUrl(url, this.#domains);
    // A configured authorization server skips the lookup through the resource's metadata.
    const issuer = trusted(this.#oauth.authorizationServer ?? (await this.#findIssuer(challenge, signal)));
    const { origin } = issuer;
    const path = withoutSlash(issuer.pathname);
    const document = await this.#firstDocument(
      [`${origin}/.well-known/oauth-authorization-server${path}`, `${origin}${path}/.well-known/openid-configuration`],
      signal,
    );
    const { code_challenge_methods_supported: methods, registration_endpoint: registration } = document;
    const isIssuer = isText(document.issuer) && isSameIssuer(document.issuer, issuer.href);
    // The document must name the very issuer it was requested for, and must list S256. A missing
    // list of methods fails too.
    if (!isIssuer || !Array.isArray(methods) || !methods.includes('S256')) fail('OAUTH_DISCOVERY_FAILED');
    return {
      issuer: issuer.href,
      authorization_endpoint: trusted(document.authorization_endpoint).href,
      token_endpoint: trusted(document.token_endpoint).href,
      registration_endpoint: registration ? trusted(registration).href : undefined,
    };
  }

  async register(metadata: OAuthMetadata, redirectUrl: string, signal: AbortSignal): Promise<OAuthClient> {
    // Without a registration endpoint a client can't be created here, so its id has to come from
    // the settings.
    const url = metadata.registration_endpoint ?? fail('OAUTH_CLIENT_REQUIRED');
    const body = JSON.stringify({
      client_name: 'PelvoDevu',
      redirect_uris: [redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    });
    const post = { body, headers: { 'Content-Type': 'application/json' } };
    const { client_id, client_secret } = await this.#json(url, signal, 'OAUTH_DISCOVERY_FAILED', post);
    // The request asks for a client without a secret, but a secret in the reply is accepted and
    // makes `token` use Basic authentication.
    if (!isText(client_id) || !(client_secret === undefined || isText(client_secret))) fail('INVALID_SERVER_RESPONSE');
    return { clientId: client_id, clientSecret: client_secret };
  }

  /** Throws "AUTH_REQUIRED" if the server refuses the grant. */
  async token(
    metadata: OAuthMetadata,
    base: BaseState,
    grant: Record<string, string>,
    signal: AbortSignal,
  ): Promise<McpOAuthState> {
    // `resource` comes after the spread, so a grant can't replace the endpoint for which the token
    // is meant.
    const form = new URLSearchParams({ ...grant, resource: this.#settings.endpoint.href });
    const headers: Record<string, string> = { 'Content-Type': 'application/x-www-form-urlencoded' };
    if (base.clientSecret) {
      // Both parts are escaped before they are joined, so a colon inside one isn't taken for the
      // separator: the id `a:b` becomes `a%3Ab`.
      const login = [base.clientId, base.clientSecret].map(encodeURIComponent).join(':');
      headers.Authorization = `Basic ${Buffer.from(login).toString('base64')}`;
    } else {
      // A client without a secret names itself in the form instead.
      form.set('client_id', base.clientId);
    }
    const reply = await this.#json(metadata.token_endpoint, signal, 'AUTH_REQUIRED', { headers, body: String(form) });
    const { access_token, token_type, refresh_token, expires_in, scope } = reply;
    // The token type is compared without regard to case. A lifetime of 0 is valid, but one sent as
    // text, such as "3600", is refused.
    const isValid =
      isWord(access_token, MAX_SECRET_LENGTH) &&
      isText(token_type) &&
      token_type.toLowerCase() === 'bearer' &&
      (refresh_token === undefined ||
        (isText(refresh_token, MAX_SECRET_LENGTH) && !hasControlCharacter(refresh_token))) &&
      (expires_in === undefined || (typeof expires_in === 'number' && Number.isFinite(expires_in) && expires_in >= 0));
    if (!isValid) fail('INVALID_SERVER_RESPONSE');
    // A reply without a refresh token keeps the earlier one, but one without a lifetime clears the
    // earlier expiry. A lifetime of 3600 seconds ends 3,600,000 ms from now. If the reply names no
    // scopes, the configured ones are assumed, whereas an empty text means none.
    return {
      ...base,
      accessToken: access_token,
      refreshToken: refresh_token ?? base.refreshToken,
      expiresAt: expires_in === undefined ? undefined : Date.now() + expires_in * 1000,
      scopes: typeof scope === 'string' ? scope.split(' ').filter(Boolean) : (this.#oauth.scopes ?? []),
    };
  }

  async #findIssuer(challenge: string, signal: AbortSignal): Promise<unknown> {
    const { origin, pathname, href } = this.#settings.endpoint;
    const named = /\bresource_metadata *= *"([^"\r\n]+)"/i.exec(challenge)?.[1];
    const root = origin + RESOURCE_PATH;
    // For the path `/mcp`, the address ending in `/mcp` is tried before the one for the whole
    // origin.
    const wellKnown = pathname === '/' ? [root] : [root + pathname, root];
    const { resource, authorization_servers: servers } = await this.#firstDocument(named ? [named] : wellKnown, signal);
    // The document must describe exactly this endpoint. Only the first server it lists is used.
    const isOurs = resource === href && Array.isArray(servers) && servers.length > 0;
    return isOurs ? servers[0] : fail('OAUTH_DISCOVERY_FAILED');
  }

  /** Only a 404 moves on to the next address. */
  async #firstDocument([url, ...others]: string[], signal: AbortSignal): Promise<Fields> {
    // Both callers pass at least one address. When the last one fails, its own error is thrown.
    return this.#json(url!, signal, 'OAUTH_DISCOVERY_FAILED').catch((error: unknown) => {
      const isMissing = error instanceof ConnectorMcpError && error.status === 404;
      if (!isMissing || others.length === 0) throw error;
      return this.#firstDocument(others, signal);
    });
  }

  async #json(
    url: string,
    signal: AbortSignal,
    refusal: McpErrorCode,
    post?: { headers: Record<string, string>; body: string },
  ): Promise<Fields> {
    const headers = { ...post?.headers, Accept: 'application/json' };
    const response = await this.#fetchSafe(url, { method: post ? 'POST' : 'GET', headers, body: post?.body, signal });
    if (!response.ok) {
      // The body of a refused request is never read, so it is given up before the error is thrown.
      discard(response);
      fail(refusal, { status: response.status });
    }
    const document = await readBody(response, { signal, maxBytes: this.#settings.maxResponseBytes });
    return isFields(document) ? document : fail('INVALID_SERVER_RESPONSE');
  }
}
