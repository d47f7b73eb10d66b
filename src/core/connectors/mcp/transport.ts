/*
 * Sends JSON-RPC messages to the endpoint by POST and returns the result from each reply. For
 * every request the address and headers are built anew, so current secrets and tokens are used. A
 * reply is then checked in order: its status, its session id, and last the message in its body.
 * The session id comes from the reply to `initialize` and goes out with later requests until
 * `forgetSession` clears it.
 */
import { fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { readBody } from './body.ts';
import { type McpErrorCode, explainedError, fail, failRefused } from './errors.ts';
import { type FetchSafe, createFetchSafe, discard } from './http.ts';
import { Authorizer } from './oauth/authorizer.ts';
import { type McpSettings, secret } from './settings.ts';

/** The next revision expects clients to resume broken event streams, which this one doesn't. */
export const PROTOCOL_VERSION = '2025-06-18';
const SESSION_ID = /^[\x21-\x7e]{1,512}$/;
const STATUS_CODES: Record<number, McpErrorCode> = { 401: 'AUTH_REQUIRED', 403: 'ACCESS_DENIED', 429: 'RATE_LIMITED' };

/** JSON-RPC over Streamable HTTP, and the session that the server assigns. */
export class Transport {
  protocolVersion = PROTOCOL_VERSION;
  sessionId: string | undefined;
  connected = false;
  readonly #settings: McpSettings;
  readonly #fetchSafe: FetchSafe;
  readonly #authorizer: Authorizer | undefined;
  #sequence = 0;

  constructor(settings: McpSettings) {
    this.#settings = settings;
    this.#fetchSafe = createFetchSafe(settings.fetcher, settings.allowedDomains);
    this.#authorizer = settings.oauth && new Authorizer(settings, settings.oauth);
  }

  /** Resolves to the result, or to nothing for a notification. A 401 is retried once, after an authorization. */
  async request(
    method: string,
    params: object | undefined,
    signal: AbortSignal,
    { interactive = false, retry = true } = {},
  ): Promise<unknown> {
    signal.throwIfAborted();
    // `JSON.stringify` leaves out an undefined id, which is what makes the message a notification.
    // Other ids count up from 1.
    const id = method.startsWith('notifications/') ? undefined : ++this.#sequence;
    // The id is copied before the first wait, because the current session can change while this
    // request is under way.
    const { sessionId } = this;
    const response = await this.#fetchSafe(await this.#target(), {
      method: 'POST',
      headers: await this.#headers(sessionId),
      body: JSON.stringify({ jsonrpc: '2.0', id, method, params }),
      signal,
    });

    if (!response.ok) {
      const { status, headers } = response;
      discard(response);
      if (status === 401 && this.#authorizer && retry) {
        const challenge = headers.get('www-authenticate') ?? '';
        await this.#authorizer.authorize(challenge, signal, interactive).catch(failRefused);
        // The repeated request gets a new id and fresh headers, and so the new token. With `retry`
        // off, a second 401 ends as `AUTH_REQUIRED`.
        return this.request(method, params, signal, { retry: false });
      }
      // A late 404 for an earlier session says nothing about the current one.
      if (status === 404 && sessionId && sessionId === this.sessionId) this.forgetSession();
      fail(STATUS_CODES[status] ?? 'MCP_HTTP_ERROR', { status });
    }
    // This precedes the return for notifications, so their replies are held to the same session
    // rule.
    this.#takeSessionId(response, method);
    if (id === undefined) return discard(response);
    return resultOf(await readBody(response, { signal, id, maxBytes: this.#settings.maxResponseBytes }), id);
  }

  forgetSession(): void {
    this.connected = false;
    this.sessionId = undefined;
  }

  /**
   * Takes the id as an argument, so it also works after `forgetSession` cleared the field. The
   * status of the reply isn't examined.
   */
  async deleteSession(sessionId: string, signal: AbortSignal): Promise<void> {
    const headers = await this.#headers(sessionId);
    discard(await this.#fetchSafe(this.#settings.endpoint.href, { method: 'DELETE', headers, signal }));
  }

  #takeSessionId(response: Response, method: string): void {
    const named = response.headers.get('mcp-session-id');
    if (named === null) return;
    // Only `initialize` may open a session, and a known id may not change: after `s1`, a reply
    // naming `s2` fails. A reply without the header is fine.
    if (!SESSION_ID.test(named) || (this.sessionId ? named !== this.sessionId : method !== 'initialize')) {
      discard(response);
      fail('INVALID_SERVER_RESPONSE');
    }
    this.sessionId = named;
  }

  async #target(): Promise<string> {
    // Works on a copy, since the endpoint in the settings is shared by all requests. `set`
    // replaces a parameter of the same name in the address.
    const url = new URL(this.#settings.endpoint);
    for (const [key, reference] of Object.entries(this.#settings.query ?? {})) {
      url.searchParams.set(key, await secret(this.#settings, reference));
    }
    return url.href;
  }

  async #headers(sessionId: string | undefined): Promise<Headers> {
    const headers = new Headers({ Accept: 'application/json, text/event-stream', 'Content-Type': 'application/json' });
    for (const [name, value] of Object.entries(this.#settings.headers ?? {})) {
      const text = typeof value === 'string' ? value : await secret(this.#settings, value);
      // Chinese text that was pasted with a token can't be sent, and is no network failure.
      if (/[\u0100-\uffff]/.test(text)) fail('AUTH_REQUIRED');
      headers.set(name, text);
    }
    // The session, version and token are set after the configured headers, so they replace any of
    // the same name.
    if (sessionId) headers.set('Mcp-Session-Id', sessionId);
    headers.set('MCP-Protocol-Version', this.protocolVersion);
    // Without OAuth there is no token, and a configured `Authorization` header stays in place.
    const accessToken = await this.#authorizer?.usableAccessToken();
    if (accessToken) headers.set('Authorization', `Bearer ${accessToken}`);
    return headers;
  }
}

function resultOf(body: unknown, id: number): unknown {
  const message = fieldsOf(body);
  const hasResult = Object.hasOwn(message, 'result');
  // Exactly one of `result` and `error` must be present. Because the key is what counts, a result
  // of `null` is valid.
  const isResponse = message.jsonrpc === '2.0' && message.id === id && hasResult !== Object.hasOwn(message, 'error');
  if (!isResponse) fail('INVALID_SERVER_RESPONSE');
  if (hasResult) return message.result;
  // The error must be an object. Its code is passed on only if it is a number.
  const { code, message: reason } = isFields(message.error) ? message.error : fail('INVALID_SERVER_RESPONSE');
  throw explainedError('MCP_RPC_ERROR', textOf(reason), { rpcCode: typeof code === 'number' ? code : undefined });
}
