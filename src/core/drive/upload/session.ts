/*
 * Sends the requests of one write operation with the current token and turns failed replies into
 * failures for the user. `send` makes one attempt without a signal and retries with one; thrown
 * errors drive the retries, while a reply with a failed status is returned at once for
 * `describeStatus` to explain. Once a reply has come, the session remembers it and allows outages
 * more patience. Error codes carry the reason of a refused last check through the request layer to
 * the retry loop and to `failure`.
 */
import { isConnectError } from '#core/base';
import type { DriveFailure } from '#shared/drive/files';
import { DRIVE_SPACE_FULL_CODE } from '#shared/drive/protocol';
import { DRIVE_AUTH_ERROR, DRIVE_SPACE_FULL } from '#shared/drive/texts';
import { delay } from '#shared/lib/async';
import { ZarnError, errorCode, errorMessage, failureText } from '#shared/lib/errors';
import { fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { DRIVE_PARSE_ERROR, bodyFields, hasSpaceFullCode, isDriveReply } from '../rest/replies.ts';
import {
  type DriveNetwork,
  type DriveRequestSpec,
  type DriveResponse,
  formatDriveAuthorization,
  isOk,
  sendOnce,
  withSystemProxy,
} from '../rest/request.ts';
import { retryPause } from '../retry-pause.ts';

const UPLOAD_CONTROL_TIMEOUT_MS = 30_000;
/**
 * Marks a refusal that repeating can't cure. `failure` turns it back into the `changedInDrive`
 * flag.
 */
const CHANGED_IN_DRIVE = 'CHANGED_IN_DRIVE';
const TAG = '[cloud-drive-upload]';

export interface DriveAccess {
  token: string;
  baseUrl: string;
  /** Returns a token that doesn't expire soon, or null if there is none. */
  renewToken(): Promise<string | null>;
}

type Request = Pick<DriveRequestSpec, 'method' | 'url' | 'fileRange' | 'onBytes'> & {
  headers?: Record<string, string>;
  json?: object;
  timeoutMs?: number;
  /** Returns why the last bytes of the file range must not be sent. Until then, the drive doesn't store the range. */
  checkBeforeEnd?(): Promise<DriveFailure | undefined>;
};

/** The requests of one write operation. Those of an upload, which has a signal, are retried. */
export class WriteSession {
  readonly baseUrl: string;
  readonly #network: DriveNetwork;
  readonly #access: DriveAccess;
  /**
   * Read anew for each attempt, so a renewed token applies to all later requests of the session.
   */
  #token: string;
  readonly #signal: AbortSignal | undefined;
  /**
   * Set by the first reply and never cleared.
   */
  #hasReachedDrive = false;

  constructor(network: DriveNetwork, access: DriveAccess, signal?: AbortSignal) {
    this.baseUrl = access.baseUrl;
    this.#network = network;
    this.#access = access;
    this.#token = access.token;
    this.#signal = signal;
  }

  info(text: string): void {
    this.#network.logger?.info(`${TAG} ${text}`);
  }

  warn(text: string): void {
    this.#network.logger?.warn(`${TAG} ${text}`);
  }

  /** For an operation that may take longer than its first token is valid. */
  async renewToken(): Promise<void> {
    // Without a new token, the old one stays in use. If it has expired, the drive's 401 reports
    // that.
    this.#token = (await this.#access.renewToken()) ?? this.#token;
  }

  /** `label` names the step in the log. Throws if something else than the drive has answered. */
  async send(label: string, request: Request): Promise<DriveResponse> {
    const response = await (this.#signal ? this.#sendWithRetry(label, request, this.#signal) : this.#send(request));
    // A login page of a network, for example, can answer 200 without being the drive. This check
    // lies outside the retry loop, so such an answer isn't asked for again.
    if (isOk(response) && !isDriveReply(response.body)) throw new ZarnError(DRIVE_PARSE_ERROR, 'NOT_THE_DRIVE');
    return response;
  }

  #send(request: Request): Promise<DriveResponse> {
    // `checkBeforeEnd` is taken out because the request layer knows only `beforeEnd`, which
    // signals a refusal by throwing.
    const { json, headers, timeoutMs = UPLOAD_CONTROL_TIMEOUT_MS, checkBeforeEnd, ...sent } = request;
    const authorization = formatDriveAuthorization(this.#token);
    const spec = {
      ...sent,
      headers: { Authorization: authorization, ...(json && { 'Content-Type': 'application/json' }), ...headers },
      body: json && JSON.stringify(json),
      timeoutMs,
      timeoutText: '云空间上传请求超时',
      signal: this.#signal,
      async beforeEnd() {
        const refusal = await checkBeforeEnd?.();
        // A changed file ends the upload. `NOT_CHECKED` stands for a check that gave no verdict,
        // and with a signal it is retried like a lost connection.
        if (refusal) throw new ZarnError(refusal.error, refusal.changedInDrive ? CHANGED_IN_DRIVE : 'NOT_CHECKED');
      },
    };
    // The request may be sent again through the system proxy within one attempt, so `beforeEnd`
    // can run more than once.
    return withSystemProxy(this.#network, spec.url, `${TAG} 直连失败，改经系统代理重试`, (agent) =>
      sendOnce(spec, agent),
    );
  }

  /**
   * Repeats a request until a reply comes, the error is final or `retryPause` gives no further
   * pause.
   */
  async #sendWithRetry(label: string, request: Request, signal: AbortSignal): Promise<DriveResponse> {
    for (let attempt = 0; ; attempt += 1) {
      // Stops a request from starting if the upload was cancelled before it or during the pause.
      signal.throwIfAborted();
      try {
        const response = await this.#send(request);
        this.#hasReachedDrive = true;
        return response;
      } catch (error) {
        // The message can't tell a cancellation, since Node also calls a cut connection "aborted".
        const code = errorCode(error);
        // Final cases: the user has cancelled, or the local file or the one in the drive has
        // changed, so a repeat would send the wrong content.
        if (signal.aborted || code === 'FILE_CHANGED' || code === CHANGED_IN_DRIVE) throw error;
        const isOutage = code === 'NOT_CHECKED' || isConnectError(error);
        // The longer patience needs both an earlier reply and an error that looks like an outage.
        // A timeout that isn't a connection error gets the usual pauses.
        const waitMs = retryPause(attempt, this.#hasReachedDrive && isOutage);
        if (waitMs === undefined) {
          // `attempt` starts at 0, so the third failure has `attempt` 2 and is logged as 3.
          this.warn(`${label}连续失败 ${attempt + 1} 次（${errorMessage(error)}），放弃`);
          throw error;
        }
        this.warn(`${label}失败（${errorMessage(error)}），${waitMs}ms 后重试（第 ${attempt + 1} 次）`);
        await delay(waitMs, signal);
      }
    }
  }

  /** Turns a failed status into a failure. `namesClash` is false if the caller has already looked for the clash. */
  describeStatus(response: DriveResponse, action: string, namesClash = true): DriveFailure {
    const { status, body } = response;
    if (status === 401) return { ok: false, error: DRIVE_AUTH_ERROR, authFailed: true };
    if (isDriveSpaceFullError(body)) {
      this.warn(`${action} HTTP ${status} 云空间已满（${DRIVE_SPACE_FULL_CODE}）`);
      return { ok: false, error: DRIVE_SPACE_FULL, spaceFull: true };
    }
    const detail = describeDriveErrorBody(body);
    this.warn(`${action} HTTP ${status}${detail && ` ${detail}`}`);
    const isClash = isSameNameClash(response);
    if (isClash && namesClash) return { ok: false, error: `${action}失败：目标目录里已有同名条目` };
    // Some clashes are told only by the body. A 403 of that kind isn't a lack of permission and
    // falls through to the general text.
    if (status === 403 && !isClash) return { ok: false, error: `${action}被云空间拒绝（${detail || 'HTTP 403'}）` };
    return { ok: false, error: `${action}失败（HTTP ${status}${detail && `：${detail}`}）` };
  }
}

/**
 * A body that isn't JSON is searched as plain text.
 */
const isDriveSpaceFullError = (body: string) => hasSpaceFullCode(parseJson(body) ?? body);

export function isSameNameClash({ status, body }: DriveResponse): boolean {
  return status === 409 || /SAME_FILENAME_NOT_ALLOWED/i.test(body);
}

/**
 * Builds a short text from the first error detail. A `reason` is preferred; without one, code 7
 * and description "busy" give "errorCode=7：busy". Nothing usable gives an empty string, which
 * callers leave out.
 */
function describeDriveErrorBody(body: string): string {
  const { errorDetail } = fieldsOf(bodyFields(body).error);
  const detail = fieldsOf(Array.isArray(errorDetail) && errorDetail[0]);
  const code = textOf(detail.errorCode);
  const description = textOf(detail.description)?.slice(0, 160);
  return `${textOf(detail.reason) ?? (code ? `errorCode=${code}` : '')}${description ? `：${description}` : ''}`.trim();
}

export function failure(error: unknown): DriveFailure {
  return {
    ok: false,
    error: failureText(error),
    ...(isConnectError(error) && { networkError: true }),
    ...(errorCode(error) === CHANGED_IN_DRIVE && { changedInDrive: true }),
  };
}
