/*
 * Sends JSON requests and file uploads to the feedback service. Both exported calls build their
 * request once, then run it through the proxy fallback inside a shared retry loop. A non-2xx
 * status becomes an error inside that loop, so the loop can decide by status whether to try again.
 * Request and response details are masked before they reach the trace. The business code in a JSON
 * reply is judged only after the loop has ended, so a refusal by the service isn't repeated.
 */
import {
  type NetworkRoutes,
  httpRequest,
  isConnectError,
  maskCredentialInJson,
  maskIdentifier,
  maskSecret,
} from '#core/base';
import type { FeedbackUploadTarget } from '#shared/bridge/feedback';
import { delay } from '#shared/lib/async';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { type Fields, firstText, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

export interface FeedbackRoute {
  routes: NetworkRoutes;
  /** Logs request and response details. */
  trace(line: string): void;
}

/** A non-2xx response from the feedback service. */
export class FeedbackHttpError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`反馈服务暂时无法处理请求（HTTP ${status}），请稍后重试`);
    this.name = 'FeedbackHttpError';
    this.status = status;
  }
}

/**
 * Both time limits are passed to a single HTTP request, so a call that is retried can last longer
 * than its limit.
 */
const REQUEST_TIMEOUT_MS = 10_000;
const UPLOAD_TIMEOUT_MS = 5 * 60_000;
const RETRY_MAX = 2;
const RETRYABLE_STATUSES = new Set([408, 429, 500, 502, 503, 504]);

/** POSTs JSON and returns the payload of a successful response. */
export async function postFeedback(
  url: string,
  headers: Record<string, string>,
  body: object,
  { routes, trace }: FeedbackRoute,
): Promise<Fields> {
  const payload = JSON.stringify(body);
  // The caller's headers can replace the content type, but the length comes last and wins. It
  // counts bytes, not characters: a Chinese character takes three bytes in UTF-8.
  const sent = { 'Content-Type': 'application/json', ...headers, 'Content-Length': String(Buffer.byteLength(payload)) };
  trace(`请求 url=${url}`);
  trace(`请求 headers=${maskCredentialInJson(sent)}`);
  trace(`请求 body=${describeJson(body)}`);
  // The text must keep its ending, because isRetryableFeedbackFailure recognizes a timeout by a
  // message that ends in 超时. The same holds for the upload's text.
  const limit = { timeoutMs: REQUEST_TIMEOUT_MS, timeoutText: '反馈接口请求超时' };
  const options = { method: 'POST', headers: sent, body: payload, ...limit };

  const reply = await withFeedbackRetry('重试', trace, () =>
    routes.requestWithProxyFallback(url, async (agent) => {
      const { status, text } = await httpRequest(url, { ...options, agent });
      const parsed = parseBody(text);
      trace(`响应 status=${status} body=${describeReply(text, parsed).slice(0, 4000)}`);
      requireSuccess(status);
      if (!isFields(parsed)) throw new Error('反馈接口返回了非法 JSON');
      return parsed;
    }),
  );
  return assertBusinessSuccess(reply);
}

/** Uploads the bytes to the target provided by the service. */
export async function putObject(
  { uploadUrl = '', uploadHeaders = [] }: FeedbackUploadTarget,
  bytes: Buffer,
  label: string,
  { routes, trace }: FeedbackRoute,
): Promise<{ status: number; etag?: string }> {
  // If a header name occurs twice in the list, the last value is the one sent.
  const given = Object.fromEntries(uploadHeaders.map(({ name, value }) => [name, value]));
  const headers = { ...given, 'Content-Length': String(bytes.length) };
  trace(`上传 url=${withoutQuery(uploadUrl)} method=PUT size=${bytes.length} headers=${describeJson(given)}`);
  const limit = { timeoutMs: UPLOAD_TIMEOUT_MS, timeoutText: `${label}超时` };
  const options = { method: 'PUT', headers, body: bytes, ...limit };

  return withFeedbackRetry('上传重试', trace, () =>
    routes.requestWithProxyFallback(uploadUrl, async (agent) => {
      const { status, text, headers: responseHeaders } = await httpRequest(uploadUrl, { ...options, agent });
      const { etag } = responseHeaders;
      trace(
        `上传响应 status=${status} etag=${etag ?? '-'} body=${describeReply(text, parseBody(text)).slice(0, 2000)}`,
      );
      // Checked after the trace, so that the service's answer to a rejected upload is still
      // logged.
      requireSuccess(status);
      return { status, etag };
    }),
  );
}

function requireSuccess(status: number): void {
  if (status < 200 || status > 299) throw new FeedbackHttpError(status);
}

/**
 * Runs the request up to three times: attempts 0 and 1 may be followed by a wait, and attempt 2 is
 * final. The whole route selection is repeated, since it is part of the callback. The error that
 * ends the loop goes through toUserError.
 */
async function withFeedbackRetry<T>(label: string, trace: FeedbackRoute['trace'], run: () => Promise<T>): Promise<T> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await run();
    } catch (error) {
      if (attempt === RETRY_MAX || !isRetryableFeedbackFailure(error)) throw toUserError(error);
      const ms = retryDelayMs(attempt);
      trace(`${label} attempt=${attempt + 1}/${RETRY_MAX} delay=${ms}ms reason=${errorMessage(error)}`);
      await delay(ms);
    }
  }
}

/**
 * For an HTTP error the status alone decides: 503 is tried again, 400 is not. Other errors are
 * tried again if they are connection errors or timeouts, so invalid JSON fails at once.
 */
function isRetryableFeedbackFailure(error: unknown): boolean {
  if (error instanceof FeedbackHttpError) return RETRYABLE_STATUSES.has(error.status);
  return isConnectError(error) || errorMessage(error).endsWith('超时');
}

/**
 * The first wait is 500 ms (500 × 3^0), the second 1500 ms (500 × 3^1).
 */
function retryDelayMs(attempt: number): number {
  return 500 * 3 ** attempt;
}

/** Replaces low-level connection errors with a user-facing message. */
function toUserError(error: unknown): unknown {
  if (!isConnectError(error)) return error;
  const reason = errorCode(error) ?? errorMessage(error);
  return new Error(`无法连接反馈服务，请检查网络后重试（${reason}）`, { cause: error });
}

/** Returns the reply's payload, or throws if its code reports a failure. */
function assertBusinessSuccess(reply: Fields): Fields {
  // A part that isn't an object is treated as absent, so the lookups below can't read fields from
  // a string or null.
  const [data, result] = [reply.data, reply.result].map((part) => (isFields(part) ? part : undefined));
  // The outermost code wins. A reply without a code anywhere counts as 0, which is success, so an
  // empty body passes too.
  const code = String(reply.code ?? data?.code ?? result?.code ?? 0);
  if (['', '0', 'SUCCESS'].includes(code.toUpperCase())) return data ?? result ?? reply;
  const text = firstText(reply.desc, reply.message, data?.desc, result?.desc) ?? '反馈接口调用失败';
  throw new Error(`${text}（code=${code}）`);
}

/**
 * Strings under these keys are logged in full. A key whose value can hold the user's own words or
 * a credential must stay out of this set.
 */
const PLAIN_FIELDS = new Set([
  'agentId',
  'brand',
  'code',
  'datetime',
  'desc',
  'deviceType',
  'feedbackId',
  'fileSha256',
  'intent',
  'likeOrDislike',
  'logScope',
  'message',
  'prdVer',
  'srcChannel',
  'timestamp',
  'toast',
  'type',
]);
const IDENTIFIERS = new Set(['deviceId', 'dialogId', 'interactionId', 'messageId', 'sessionId']);

/** Logs can be uploaded, so user-written text and unknown fields are reduced to their length. */
function describeJson(value: unknown): string {
  // The replacer also visits nested values. Strings inside an array have their index as the key,
  // so they are masked, while numbers and booleans are logged unchanged.
  return JSON.stringify(value, (key, entry: unknown) => {
    if (typeof entry !== 'string' || PLAIN_FIELDS.has(key)) return entry;
    if (key === 'uploadUrl') return withoutQuery(entry);
    return IDENTIFIERS.has(key) ? maskIdentifier(entry) : maskSecret(entry);
  });
}

/** The response to a rejected upload may contain the expected signature, so it is masked too. */
function describeReply(text: string, parsed: unknown): string {
  return parsed === undefined ? maskSecret(text) : describeJson(parsed);
}

/** Treats an empty body as an empty object. */
function parseBody(text: string): unknown {
  return parseJson(text.trim() || '{}');
}

/** The query string of an upload URL contains its signature. */
function withoutQuery(url: string): string {
  return url.split('?', 1)[0]!;
}
