import { stat } from 'node:fs/promises';
import type { Agent } from 'node:http';
import { throwTimeout, withTimeout } from '#shared/lib/async';
import { ZarnError, errorCode } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';
import { type DriveRequestSpec, sendOnce } from './rest/request.ts';

export interface AgentOptions {
  /** Proxy agent. Omit to connect directly. */
  agent?: Agent;
}

export interface UploadResponse {
  /** 0 if the server sent no status. */
  status: number;
  contentType: string;
  requestId: string;
  /** The start of the body, for logging. */
  bodyPreview: string;
  elapsedMs: number;
}

const REPLY_TIMEOUT_MS = 30_000;
/** How long a file's upload may make no progress. */
const STALL_TIMEOUT_MS = 60_000;
const MAX_RESPONSE_BYTES = 1024 * 1024;
const LOG_BODY_PREVIEW_MAX = 500;
const TIMEOUT_TEXT = '上传超时';

/** Sends a JSON body. A response that is not JSON is not an error; its `data` is undefined. */
export async function jsonRequest(
  url: string,
  method: string,
  body: unknown,
  headers: Record<string, string>,
  { agent }: AgentOptions,
  deadline: number,
): Promise<UploadResponse & { data?: unknown }> {
  const sent = { 'content-type': 'application/json', ...headers };
  const spec = { url, method, headers: sent, body: JSON.stringify(body), timeoutMs: REPLY_TIMEOUT_MS };
  const { text, ...response } = await send(spec, agent, deadline);
  return { ...response, data: parseJson(text) };
}

/** Streams a file without loading it into memory. */
export async function streamPut(
  url: string,
  localPath: string,
  method: string,
  headers: Record<string, string>,
  { agent }: AgentOptions,
  deadline: number,
): Promise<UploadResponse> {
  const { size, mtimeMs } = await stat(localPath);
  const fileRange = size > 0 ? { path: localPath, start: 0, end: size - 1, mtimeMs } : undefined;
  const { text: _, ...response } = await send(
    { url, method, headers, fileRange, timeoutMs: STALL_TIMEOUT_MS },
    agent,
    deadline,
  );
  return response;
}

type Request = Omit<DriveRequestSpec, 'timeoutText' | 'limit' | 'signal'>;

/** Repeats a request that got no reply, because the connection may have died while the service works. */
async function send(request: Request, agent: Agent | undefined, deadline: number) {
  const attempt = () => sendBefore(deadline, request, agent);
  return attempt().catch((error: unknown) => {
    if (errorCode(error) === 'TIMEOUT') return attempt();
    throw error;
  });
}

async function sendBefore(deadline: number, request: Request, agent: Agent | undefined) {
  const startedAt = Date.now();
  if (deadline <= startedAt) throw new ZarnError(TIMEOUT_TEXT, 'TIMEOUT');
  const limit = { bytes: MAX_RESPONSE_BYTES, text: '响应体过大' };
  const { status, body, headers } = await withTimeout(
    (signal) => sendOnce({ ...request, limit, timeoutText: TIMEOUT_TEXT, signal }, agent),
    deadline - startedAt,
    throwTimeout(TIMEOUT_TEXT),
  );
  return {
    status,
    contentType: headers['content-type'] ?? '',
    requestId: String(headers['x-request-id'] ?? ''),
    bodyPreview: body.slice(0, LOG_BODY_PREVIEW_MAX),
    elapsedMs: Date.now() - startedAt,
    text: body,
  };
}
