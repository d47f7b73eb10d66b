import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { Agent, IncomingHttpHeaders } from 'node:http';
import { Readable } from 'node:stream';
import { type Log, decodedBody, isConnectError, openRequest } from '#core/base';
import { Deadline } from '#shared/lib/deadline';
import { ZarnError } from '#shared/lib/errors';

/** Each piece counts as progress, so on a slow line it must be sent well within the time limit. */
const READ_BYTES = 256 * 1024;

export type DriveLog = Pick<Log, 'info' | 'warn'>;
type AgentProvider = (url: string) => Promise<Agent | undefined>;

export interface DriveNetwork {
  agentProvider?: AgentProvider;
  /** Returns the system proxy's agent. */
  fallbackAgentProvider?: AgentProvider;
  logger?: DriveLog;
}

export interface DriveRequestSpec {
  method?: string;
  url: string;
  headers: Record<string, string>;
  body?: string;
  /** Sent in place of a body. `end` is included. The request fails if the file was changed after `mtimeMs`. */
  fileRange?: { path: string; start: number; end: number; mtimeMs: number };
  /** Receives the number of bytes of the range that have been read. */
  onBytes?(sent: number): void;
  /** Called when all but the last bytes of the range have been sent. The request fails if it rejects. */
  beforeEnd?(): Promise<void>;
  /** How long the connection may be idle. */
  timeoutMs: number;
  timeoutText: string;
  limit?: { bytes: number; text: string };
  signal?: AbortSignal;
}

export interface DriveResponse {
  status: number;
  body: string;
}

export const isOk = ({ status }: { status: number }) => status >= 200 && status <= 299;

export const formatDriveAuthorization = (token: string) => `Bearer ${token}`;

/** Returns the response whatever its status. Never follows a redirect. */
export async function sendOnce(
  spec: DriveRequestSpec,
  agent?: Agent,
): Promise<DriveResponse & { headers: IncomingHttpHeaders }> {
  const { method, fileRange, limit } = spec;
  const own = new AbortController();
  const signal = spec.signal ? AbortSignal.any([spec.signal, own.signal]) : own.signal;
  const idle = new Deadline(spec.timeoutMs, () => own.abort(new ZarnError(spec.timeoutText, 'TIMEOUT')));

  const refuseChangedFile = () => own.abort(new ZarnError('文件在上传过程中被修改，请重试', 'FILE_CHANGED'));

  async function* read({ path, start, end, mtimeMs }: NonNullable<typeof fileRange>) {
    // Parts of two versions, or the start of a longer one, would be a damaged file.
    const find = () => stat(path).catch(() => undefined);
    const found = await find();
    if (found?.mtimeMs !== mtimeMs) return refuseChangedFile();
    let sent = 0;
    const file = createReadStream(path, { start, end, highWaterMark: READ_BYTES });
    // Otherwise a read error would be reported as a lost connection.
    file.once('error', (error) => 'syscall' in error && own.abort(error));
    for await (const chunk of file as AsyncIterable<Buffer>) {
      sent += chunk.length;
      if (sent > end - start) {
        const now = await find();
        // A program that puts another file in its place leaves the one that is being sent as it was.
        if (now?.ino === found.ino && now.mtimeMs !== mtimeMs) return refuseChangedFile();
        // It may take longer, since it may download the stored file to compare it.
        idle.clear();
        await spec.beforeEnd?.().catch((error: unknown) => own.abort(error));
      }
      if (own.signal.aborted) return;
      idle.refresh();
      spec.onBytes?.(sent);
      yield chunk;
    }
    if (sent <= end - start) refuseChangedFile();
  }

  const stream = fileRange && Readable.from(read(fileRange), { objectMode: false });
  const length = spec.body === undefined ? undefined : { 'content-length': String(Buffer.byteLength(spec.body)) };
  try {
    const headers = { ...spec.headers, ...length };
    const response = await openRequest(new URL(spec.url), {
      method,
      headers,
      body: stream ?? spec.body,
      agent,
      signal,
    });
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of decodedBody(response) as AsyncIterable<Buffer>) {
      idle.refresh();
      size += chunk.length;
      if (limit && size > limit.bytes) throw new ZarnError(limit.text, 'TOO_LARGE');
      chunks.push(chunk);
    }
    return {
      status: response.statusCode ?? 0,
      headers: response.headers,
      body: Buffer.concat(chunks).toString(),
    };
  } catch (error) {
    throw own.signal.aborted ? own.signal.reason : error;
  } finally {
    idle.clear();
    // The drive may refuse a range before all of it has been sent.
    if (stream && !stream.readableEnded) own.abort();
    stream?.destroy();
  }
}

/** Runs the request, and once more through the system proxy if a direct connection could not be made. */
export async function withSystemProxy<T>(
  { agentProvider, fallbackAgentProvider, logger }: DriveNetwork,
  url: string,
  retryLine: string,
  run: (agent: Agent | undefined, isFallback: boolean) => Promise<T>,
): Promise<T> {
  const agent = await agentProvider?.(url).catch(() => undefined);
  try {
    return await run(agent, false);
  } catch (error) {
    const fallback = !agent && isConnectError(error) && (await fallbackAgentProvider?.(url).catch(() => undefined));
    if (!fallback) throw error;
    logger?.warn(retryLine);
    return run(fallback, true);
  }
}
