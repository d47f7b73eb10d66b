/*
 * Sends text, files and behavior events to the content-safety service and turns its loosely typed
 * replies into verdicts. The public methods differ in the skill id, body builder and reader they
 * hand to `#post`, which keeps the failure count around `#send`; `#send` obtains the credential,
 * makes the request and enforces the timeout. A reply goes through `parseResponse` and then the
 * reader, so a bad `retCode` surfaces as an exception and counts as a failure. The counts live in
 * the instance, so they add up only across calls on the same client.
 */
import {
  HttpStatusError,
  type Log,
  type LogContext,
  type NetworkRoutes,
  formatError,
  httpRequest,
  maskSecret,
} from '#core/base';
import { FILE_MODERATION_SKILL_IDS, RISK_BUSINESS_ID, TEXT_MODERATION_SKILL_ID } from '#shared/account/protocol';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { type Fields, isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { type MarketAccount, type MarketAuth, buildMarketHeaders, callWithMarketAuth } from '../market/market-auth.ts';
import { type BehaviorEvent, behaviorLogTag, behaviorLogValue } from './behavior-event.ts';
import type { RiskFileKind } from './file-kind.ts';
import { type FileToCheck, type TextToCheck, buildModerateBody, buildModerateFileBody } from './request-bodies.ts';
import type { RiskVerdict } from './run-moderation.ts';

/** After this many calls of one kind without a verdict, the cause is more than a passing fault. */
const FAILURES_TO_REPORT = 3;

export interface SafetyClientDeps {
  account: MarketAccount;
  routes: NetworkRoutes;
  log: Log;
  appVersion: string;
  /** Returns the service's URL for the current access zone. */
  url(): string;
}

/** Options common to all moderation calls. */
export interface SafetyCall {
  /**
   * Sent as `X-Request-ID` and printed as `req=` for text and files. The `requestId` of the log
   * context is a different value, `interactionId`.
   */
  requestId: string;
  /** Covers the whole call: obtaining the credential, the request and any proxy fallback. */
  timeoutMs: number;
  sessionId?: string;
  interactionId?: string;
  /**
   * An abort through this signal is a cancellation and leaves the failure count alone, whereas a
   * timeout raises it.
   */
  signal?: AbortSignal;
}

/**
 * The fields are unknown because they come from unchecked JSON; the unwrap functions test them
 * before use.
 */
interface SafetyResponse {
  retCode?: unknown;
  retMsg?: unknown;
  data?: unknown;
}

/**
 * Being a type of its own lets `moderateBehavior` log the status, such as `http_503`. The message
 * includes the response body, so logging the error prints that too.
 */
class RiskControlHttpError extends HttpStatusError {
  constructor(status: number, body: string) {
    super(`HTTP ${status}: ${body}`, status);
    this.name = 'RiskControlHttpError';
  }
}

/** Client for the content-safety service. It doesn't retry, and callers interpret verdicts and failures. */
export class SafetyClient {
  readonly #deps: SafetyClientDeps;
  /** The calls since the last verdict, by skill id. */
  readonly #failures = new Map<string, number>();

  constructor(deps: SafetyClientDeps) {
    this.#deps = deps;
  }

  async moderateText(text: TextToCheck, call: SafetyCall): Promise<RiskVerdict> {
    const startedAt = Date.now();
    const buildBody = (auth: MarketAuth) => buildModerateBody(text, auth);
    const data = await this.#post(TEXT_MODERATION_SKILL_ID, call, buildBody, unwrapData);
    // An answer takes precedence over the question, even an empty one, since only undefined counts
    // as absent. The pair keeps the logged field name and its masked text in step.
    const [field, checked] =
      text.answerText === undefined ? ['questionText', text.questionText] : ['answerText', text.answerText];
    const labels = Array.isArray(data.labels) && data.labels.length > 0 ? data.labels.join(',') : '-';
    this.#deps.log.info(
      `[risk-control] source=${field === 'answerText' ? 'answer' : 'question'} status=${text.textStatus} ` +
        `${resultOf(data.securityResult)} duration=${Date.now() - startedAt}ms route=${data.moderationRoute ?? '-'} ` +
        `labels=${labels} seq=${text.seqNo} req=${call.requestId} ${field}=${maskSecret(checked)}`,
      riskLogContext(call),
    );
    return {
      securityResult: textOf(data.securityResult),
      remind: textOf(data.remind),
      lastingRemind: textOf(data.lastingRemind),
      clearDialogContext: data.clearDialogContext,
    };
  }

  async moderateFile(file: FileToCheck, call: SafetyCall): Promise<{ rejected: boolean; securityResult?: string }> {
    const { kind, source, name } = file;
    const startedAt = Date.now();
    const skillId = FILE_MODERATION_SKILL_IDS[kind];
    const data = await this.#post(skillId, call, (auth) => buildModerateFileBody(file, auth), unwrapData);
    const securityResult = extractFileSecurityResult(kind, data);
    this.#deps.log.info(
      `[risk-control] kind=${kind} source=${source} ${resultOf(securityResult)} ` +
        `duration=${Date.now() - startedAt}ms name=${name} req=${call.requestId}`,
      riskLogContext(call),
    );
    // Only an exact "REJECT" rejects. A missing result gives `rejected: false`, and callers can
    // tell it from a pass by the undefined `securityResult`.
    return { rejected: securityResult === 'REJECT', securityResult };
  }

  /** The verdict is always "REJECT" or "ACCEPT". */
  async moderateBehavior(
    event: BehaviorEvent,
    call: SafetyCall,
    buildBody: (auth: MarketAuth) => Promise<object>,
  ): Promise<RiskVerdict> {
    const { log } = this.#deps;
    const context = riskLogContext(call);
    const tag = behaviorLogTag(event);
    const startedAt = Date.now();
    log.info(`${tag} request_started`, context);
    try {
      const data = await this.#post(TEXT_MODERATION_SKILL_ID, call, buildBody, unwrapBehaviorData);
      // Any value other than "REJECT", including a missing one, becomes "ACCEPT". The log line
      // below keeps the raw value next to the result, so such a case stays visible.
      const securityResult = data.securityResult === 'REJECT' ? 'REJECT' : 'ACCEPT';
      const raw = behaviorLogValue(data.securityResult);
      log.info(`${tag} rawResult=${raw} result=${securityResult} duration_ms=${Date.now() - startedAt}`, context);
      return { securityResult, remind: textOf(data.remind) };
    } catch (error) {
      // Cancellation is tested first because an aborted request can surface as any kind of error.
      // A timeout ends up in the last group, as it has no HTTP status.
      const reason = call.signal?.aborted
        ? 'cancelled'
        : error instanceof RiskControlHttpError
          ? `http_${error.status}`
          : 'transport_or_invalid_response';
      log.warn(`${tag} failure=${reason} duration_ms=${Date.now() - startedAt}`, context);
      throw error;
    }
  }

  /** Sends a check. `read` throws if the response has no verdict. */
  async #post(
    skillId: string,
    call: SafetyCall,
    buildBody: (auth: MarketAuth) => object | Promise<object>,
    read: (response: SafetyResponse) => Fields,
  ): Promise<Fields> {
    try {
      // Reading the reply inside the `try` makes an error code in an HTTP 200 reply count as a
      // failure, just like a broken connection.
      const data = read(await this.#send(skillId, call, buildBody));
      // Only consecutive failures matter, so one success starts the count again. Text and behavior
      // checks use the same skill id and therefore the same count.
      this.#failures.delete(skillId);
      return data;
    } catch (error) {
      if (!call.signal?.aborted) this.#countFailure(skillId, error);
      throw error;
    }
  }

  /** Callers let content pass if a check fails, so a service that never answers would go unnoticed. */
  #countFailure(skillId: string, error: unknown): void {
    const failures = (this.#failures.get(skillId) ?? 0) + 1;
    this.#failures.set(skillId, failures);
    // Equality instead of `>=` logs an outage once: the third failure is reported, the fourth and
    // later ones are not. After a success, three new failures report again.
    if (failures !== FAILURES_TO_REPORT) return;
    const calls = `连续 ${failures} 次审核失败（x-skill-id=${skillId}）`;
    this.#deps.log.error(`[risk-control] ${calls}，内容未经审核即放行。原因: ${formatError(error)}`);
  }

  #send(
    skillId: string,
    call: SafetyCall,
    buildBody: (auth: MarketAuth) => object | Promise<object>,
  ): Promise<SafetyResponse> {
    // `url` is called detached from the deps object, so an implementation must not rely on `this`.
    const { account, routes, appVersion, url } = this.#deps;
    const { requestId, sessionId, interactionId } = call;
    const send = (signal: AbortSignal) =>
      callWithMarketAuth(account, url(), async (auth) => {
        // The body is built inside the callback because it needs the credential. `await` accepts
        // both the plain and the promised bodies that builders return.
        const body = JSON.stringify(await buildBody(auth));
        // Spreading a missing or empty id adds nothing, so the optional headers are left out
        // rather than sent blank.
        const headers = {
          ...buildMarketHeaders(auth),
          ...(interactionId && { 'x-quov-trace-id': interactionId }),
          'x-request-from': 'pelvoDevu',
          'x-businessId': RISK_BUSINESS_ID,
          appVersion,
          'X-Request-ID': requestId,
          'x-skill-id': skillId,
          ...(sessionId && { 'x-session-id': sessionId }),
          ...(interactionId && { 'x-interaction-id': interactionId }),
          'Content-Type': 'application/json; charset=utf-8',
        };
        // Each attempt reuses the same body, headers and signal; only the agent differs. The
        // shared signal is what keeps a fallback within the one timeout.
        const { status, text } = await routes.requestWithProxyFallback(url(), (agent) =>
          httpRequest(url(), { method: 'POST', headers, body, signal, agent }),
        );
        if (status < 200 || status > 299) throw new RiskControlHttpError(status, text);
        return parseResponse(text);
      });
    return withTimeout(send, call.timeoutMs, throwTimeout('风控接口请求超时'), call.signal);
  }
}

/** Log context that routes a call's lines to its conversation's log. */
export function riskLogContext({
  sessionId,
  interactionId,
}: Pick<SafetyCall, 'sessionId' | 'interactionId'>): LogContext {
  // The names shift here: the session becomes the conversation, and the interaction becomes the
  // request.
  return { conversationId: sessionId, requestId: interactionId };
}

/** A single rejected part rejects the whole file. */
function extractFileSecurityResult(kind: RiskFileKind, data: Fields): string | undefined {
  const own = textOf(data.securityResult);
  if (kind === 'audio' || kind === 'file') return own;
  // A video with a nonzero `resultCode` has no usable verdict, so its other fields are ignored.
  // `String` makes 0 and "0" equal, and a missing code counts as 0.
  const isUnfinished = kind === 'video' && String(data.resultCode ?? '0') !== '0';
  if (isUnfinished) return undefined;
  // Entries without a result are dropped. From ACCEPT and REJECT the outcome is REJECT, from
  // ACCEPT alone it is ACCEPT, and the top-level result is used only if no entry has one.
  const results = Array.isArray(data.result)
    ? data.result.flatMap((entry) => (isFields(entry) ? (textOf(entry.securityResult) ?? []) : []))
    : [];
  return results.find((result) => result === 'REJECT') ?? results[0] ?? own;
}

/**
 * A blank body and JSON that isn't an object of fields both become an empty response. Whether that
 * is acceptable is left to the reader: `unwrapData` lets it pass, `unwrapBehaviorData` throws.
 */
function parseResponse(text: string): SafetyResponse {
  if (!text.trim()) return {};
  const response = parseJson(text);
  if (response === undefined) throw new Error('风控接口返回了非法 JSON');
  return isFields(response) ? response : {};
}

/** Some services send `retCode` as a number. */
function unwrapData({ retCode, retMsg, data }: SafetyResponse): Fields {
  if (String(retCode ?? '0') !== '0') throw new Error(`风控接口返回 retCode=${retCode} retMsg=${retMsg ?? ''}`);
  return isFields(data) ? data : {};
}

/**
 * Stricter than `unwrapData`: a missing `retCode` or missing data is an error here, because
 * `moderateBehavior` would otherwise turn the gap into "ACCEPT".
 */
function unwrapBehaviorData({ retCode, data }: SafetyResponse): Fields {
  if (String(retCode ?? '') !== '0' || !isFields(data)) throw new Error('Invalid behavior moderation response');
  return data;
}

/**
 * An empty result is logged as ACCEPT, with `raw=empty` to set it apart from a real one.
 */
function resultOf(securityResult: unknown): string {
  return securityResult ? `result=${securityResult} via=api` : 'result=ACCEPT via=api raw=empty';
}
