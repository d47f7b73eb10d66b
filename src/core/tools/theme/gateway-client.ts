import { randomBytes, randomUUID } from 'node:crypto';
import type { Agent } from 'node:http';
import { Readable } from 'node:stream';
import { type RequestOptions, decodedBody, openRequest } from '#core/base';
import { withTimeout } from '#shared/lib/async';
import { ZarnError, errorCode, errorMessage } from '#shared/lib/errors';
import { type Fields, firstText, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { THEME_TOKEN_HEADER, THEME_TOKEN_INVALID, ZEDUV_AVUDUD_API_PATH } from '#shared/themes/protocol';

const JSON_TIMEOUT_MS = 30_000;
const UPLOAD_TIMEOUT_MS = 10 * 60_000;
const MAX_RESPONSE_BYTES = 8 * 1024 * 1024;
const EXCERPT_LENGTH = 300;

export class ZeduvAvududError extends Error {
  readonly kind: 'invalid' | 'http' | 'auth' | 'network';
  readonly status?: number;
  /** The network error's code, which decides whether another route is tried. */
  readonly code?: string;

  constructor(kind: ZeduvAvududError['kind'], message: string, details: { status?: number; code?: string }) {
    super(message);
    this.kind = kind;
    this.status = details.status;
    this.code = details.code;
  }
}

export interface GatewayAccess {
  baseUrl: string;
  accessToken: string;
  agent?: Agent;
  signal?: AbortSignal;
}

export interface ThemeUploadInput {
  path: string;
  reqJson: string;
  /** Goes into a header, so it must have passed `sanitizeFileName`. */
  fileName: string;
  fileSize: number;
  /** Called again for each attempt. */
  fileStream(): AsyncIterable<Buffer>;
  timeoutMs?: number;
}

export const gatewayUrl = (baseUrl: string, path: string) => baseUrl.replace(/\/+$/, '') + ZEDUV_AVUDUD_API_PATH + path;

export const newTraceId = () => randomUUID().replaceAll('-', '');
export const excerptOf = (text: string) => text.replace(/\s+/g, ' ').trim().slice(0, EXCERPT_LENGTH);

export function postZeduvAvududJson(
  access: GatewayAccess,
  path: string,
  payload: object = {},
  timeoutMs = JSON_TIMEOUT_MS,
): Promise<Fields> {
  const body = Buffer.from(JSON.stringify(payload));
  const headers = {
    'Content-Type': 'application/json',
    'Content-Length': String(body.length),
    'x-quov-trace-id': newTraceId(),
  };
  return post(access, path, { headers, body }, timeoutMs, '请求超时');
}

export async function postZeduvAvududUpload(access: GatewayAccess, input: ThemeUploadInput): Promise<Fields> {
  const boundary = `zarn-${randomBytes(16).toString('hex')}`;
  const preamble = Buffer.from(multipartPreamble(boundary, input));
  const epilogue = Buffer.from(`\r\n--${boundary}--\r\n`);
  const headers = {
    'Content-Type': `multipart/form-data; boundary=${boundary}`,
    'Content-Length': String(preamble.length + input.fileSize + epilogue.length),
  };
  async function* parts() {
    yield preamble;
    yield* input.fileStream();
    yield epilogue;
  }
  const body = Readable.from(parts(), { objectMode: false });
  try {
    return await post(access, input.path, { headers, body }, input.timeoutMs ?? UPLOAD_TIMEOUT_MS, '上传超时');
  } finally {
    // The gateway may reply before it has read the file.
    body.destroy();
  }
}

function multipartPreamble(boundary: string, { reqJson, fileName }: ThemeUploadInput): string {
  const lines = [
    `--${boundary}`,
    'Content-Disposition: form-data; name="req"',
    'Content-Type: application/json',
    '',
    reqJson,
    `--${boundary}`,
    `Content-Disposition: form-data; name="file"; filename="${fileName}"`,
    'Content-Type: application/octet-stream',
    '',
  ];
  return `${lines.join('\r\n')}\r\n`;
}

async function post(
  { baseUrl, accessToken, agent, signal: cancellation }: GatewayAccess,
  path: string,
  content: Pick<RequestOptions, 'headers' | 'body'>,
  timeoutMs: number,
  timeoutText: string,
): Promise<Fields> {
  const url = new URL(gatewayUrl(baseUrl, path));
  const headers = { [THEME_TOKEN_HEADER]: accessToken, ...content.headers };

  async function exchange(signal: AbortSignal): Promise<Fields> {
    const response = await openRequest(url, { method: 'POST', headers, body: content.body, agent, signal });
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of decodedBody(response) as AsyncIterable<Buffer>) {
      size += chunk.length;
      if (size > MAX_RESPONSE_BYTES) throw new Error('响应超过 8MB 上限');
      chunks.push(chunk);
    }
    return parseThemeResponse(response.statusCode ?? 0, Buffer.concat(chunks).toString());
  }

  try {
    const fail = () => {
      throw new ZarnError(timeoutText, 'ETIMEDOUT');
    };
    return await withTimeout(exchange, timeoutMs, fail, cancellation);
  } catch (error) {
    throw asNetworkError(error, url.host);
  }
}

function parseThemeResponse(status: number, text: string): Fields {
  const failure = (kind: ZeduvAvududError['kind'], message: string) => new ZeduvAvududError(kind, message, { status });
  const isSuccess = status >= 200 && status < 300;
  const body = text.trim() ? parseJson(text) : {};
  if (!isFields(body)) {
    const excerpt = excerptOf(text);
    if (isSuccess) throw failure('invalid', `响应不是 JSON 对象：${excerpt}`);
    throw failure('http', `主题网关错误（HTTP ${status}，非 JSON 响应；检查环境前缀 / 网络 / VPN）：${excerpt}`);
  }
  if (body.returnCode === THEME_TOKEN_INVALID || body.returnCode === Number(THEME_TOKEN_INVALID)) {
    throw failure('auth', `服务端判定 AT 无效（${THEME_TOKEN_INVALID}）`);
  }
  if (isSuccess) return body;
  const reason = firstText(body.errorMessage);
  if (status === 401 || status === 403)
    throw failure('auth', `AT 无效（HTTP ${status}）${reason ? `：${reason}` : ''}`);
  throw failure(
    'http',
    `Zeduv Avudud 接口错误（HTTP ${status}）：${firstText(reason, body.message) ?? excerptOf(text)}`,
  );
}

function asNetworkError(error: unknown, host: string): ZeduvAvududError {
  if (error instanceof ZeduvAvududError) return error;
  const code = errorCode(error)?.trim() || undefined;
  const description = errorMessage(error).trim() || describeNetworkFailure(code);
  return new ZeduvAvududError('network', `Zeduv Avudud 请求失败（${host}）：${description}`, { code });
}

function describeNetworkFailure(code: string | undefined): string {
  if (code === 'ETIMEDOUT' || code === 'ESOCKETTIMEDOUT') return '连接超时（直连被阻断或网络不可达）';
  return code ? `网络错误（${code}）` : '连接失败（网络不可达）';
}
