import { createHash } from 'node:crypto';
import { fieldsOf, textsOf } from '#shared/lib/fields';
import { ConnectorMcpError, type McpOAuthSettings, type McpOAuthState } from '../../collaborators.ts';
import { fail } from '../errors.ts';
import { DEFAULT_TIMEOUT_MS } from '../operations.ts';
import { type McpSettings, secret } from '../settings.ts';
import { isText } from '../values.ts';
import { type Callback, callbackPortOf, openCallback, randomText } from './callback.ts';
import { AuthorizationServerClient, type OAuthClient, type OAuthMetadata, isSameIssuer } from './server-client.ts';

const CALLBACK_TIMEOUT_MS = 240_000;
const EXPIRY_MARGIN_MS = 30_000;

/** Holds a connector's OAuth tokens, and gets new ones by a refresh or through the user's browser. */
export class Authorizer {
  readonly #settings: McpSettings;
  readonly #oauth: McpOAuthSettings;
  readonly #server: AuthorizationServerClient;
  #state: McpOAuthState | undefined;
  #stateLoaded = false;
  #metadata: OAuthMetadata | undefined;
  #authorization: Promise<void> | undefined;

  constructor(settings: McpSettings, oauth: McpOAuthSettings) {
    this.#settings = settings;
    this.#oauth = oauth;
    this.#server = new AuthorizationServerClient(settings, oauth);
  }

  /** Without one, the request goes out bare and the server's 401 starts an authorization. */
  async usableAccessToken(): Promise<string | undefined> {
    await this.#loadState();
    const state = this.#state;
    if (!state || !this.#hasScopes(state)) return undefined;
    return (state.expiresAt ?? Infinity) - Date.now() > EXPIRY_MARGIN_MS ? state.accessToken : undefined;
  }

  /** Resolves once new tokens are saved. Concurrent callers share one authorization. */
  async authorize(challenge: string, signal: AbortSignal, interactive: boolean): Promise<void> {
    this.#authorization ??= this.#obtainTokens(challenge, signal, interactive).finally(() => {
      this.#authorization = undefined;
    });
    await this.#authorization;
    signal.throwIfAborted();
  }

  async #obtainTokens(challenge: string, signal: AbortSignal, interactive: boolean): Promise<void> {
    await this.#loadState();
    const metadata = (this.#metadata ??= await this.#server.discover(challenge, signal));
    if (this.#state && !isSameIssuer(this.#state.issuer, metadata.issuer)) this.#state = undefined;
    signal.throwIfAborted();
    if (await this.#refresh(metadata, interactive)) return;
    if (!interactive) fail('AUTH_REQUIRED');

    const { callbackPort, callbackTimeoutMs = CALLBACK_TIMEOUT_MS, clientId } = this.#oauth;
    // A registered client has to keep the redirect URL that it registered.
    const port = callbackPort ?? (clientId ? 0 : callbackPortOf(this.#state?.redirectUri));
    const callback = await openCallback(signal, callbackTimeoutMs, port);
    try {
      await this.#askUser(metadata, callback, signal);
    } finally {
      await callback.close();
    }
  }

  /**
   * Resolves to false if there is no refresh token or the server refuses it. The caller can't abort it: the server
   * withdraws the old token when it receives the request, so losing the reply would lose the sign-in.
   */
  async #refresh(metadata: OAuthMetadata, interactive: boolean): Promise<boolean> {
    const state = this.#state;
    if (!state?.refreshToken || !this.#hasScopes(state)) return false;
    const grant = { grant_type: 'refresh_token', refresh_token: state.refreshToken };
    try {
      await this.#save(await this.#server.token(metadata, state, grant, AbortSignal.timeout(DEFAULT_TIMEOUT_MS)));
      return true;
    } catch (error) {
      if (!(error instanceof ConnectorMcpError) || error.code !== 'AUTH_REQUIRED') throw error;
      // An outage is no refusal: the refresh token stays valid, and the connector must not be signed out for it.
      const { status = 0 } = error;
      if (!interactive && (status >= 500 || status === 429)) fail('MCP_HTTP_ERROR', { status });
      return false;
    }
  }

  async #askUser(metadata: OAuthMetadata, callback: Callback, signal: AbortSignal): Promise<void> {
    const { redirectUrl } = callback;
    const resource = this.#settings.endpoint.href;
    const scope = this.#oauth.scopes?.join(' ');
    const verifier = randomText();
    const client = await this.#client(metadata, redirectUrl, signal);
    const url = new URL(metadata.authorization_endpoint);
    url.search = new URLSearchParams({
      response_type: 'code',
      client_id: client.clientId,
      redirect_uri: redirectUrl,
      state: callback.state,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      resource,
      ...(scope && { scope }),
    }).toString();
    signal.throwIfAborted();
    await this.#oauth.openAuthorizationUrl(url.href).catch(() => fail('BROWSER_UNAVAILABLE'));

    const code = await callback.code;
    const grant = { grant_type: 'authorization_code', code, code_verifier: verifier, redirect_uri: redirectUrl };
    const base = { resource, issuer: metadata.issuer, ...client, redirectUri: redirectUrl };
    const state = await this.#server.token(metadata, base, grant, signal);
    signal.throwIfAborted();
    await this.#save(state);
  }

  async #client(metadata: OAuthMetadata, redirectUrl: string, signal: AbortSignal): Promise<OAuthClient> {
    const { clientId = this.#state?.clientId, clientSecretRef: secretRef } = this.#oauth;
    const clientSecret = secretRef ? await secret(this.#settings, { secretRef }) : this.#state?.clientSecret;
    if (clientId) return { clientId, clientSecret };
    const registered = await this.#server.register(metadata, redirectUrl, signal);
    return { clientId: registered.clientId, clientSecret: registered.clientSecret ?? clientSecret };
  }

  async #loadState(): Promise<void> {
    if (this.#stateLoaded) return;
    const stored = fieldsOf(await this.#oauth.store.load());
    // A concurrent request may have loaded it, and even replaced it, meanwhile.
    if (this.#stateLoaded) return;
    this.#stateLoaded = true;
    const { resource, clientId, issuer, scopes } = stored;
    const isOurs = resource === this.#settings.endpoint.href && clientId === (this.#oauth.clientId ?? clientId);
    if (isOurs && isText(clientId) && isText(issuer)) {
      this.#state = { ...(stored as Partial<McpOAuthState> as McpOAuthState), scopes: textsOf(scopes) };
    }
  }

  async #save(state: McpOAuthState): Promise<void> {
    await this.#oauth.store.save(state);
    this.#state = state;
  }

  #hasScopes({ scopes }: McpOAuthState): boolean {
    return (this.#oauth.scopes ?? []).every((scope) => scopes.includes(scope));
  }
}
