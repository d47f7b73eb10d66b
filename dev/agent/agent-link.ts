/*
 * Sends one request to the agent server over a fresh local socket and turns the answering frames
 * into a promise. It connects, retrying for a while, then writes the auth frame before the request
 * frame. Frames that are not final go to the event callback, and the final one settles the
 * promise. A connection that closes before that rejects it.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createConnection, type Socket } from 'node:net';
import { delay } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { encodeFrame } from '#shared/lib/frame-codec';
import { readFrames } from './frames.ts';

/** Long enough for a crashed agent server to restart. */
const CONNECT_TIMEOUT_MS = 10_000;
const RETRY_DELAY_MS = 100;

interface AgentFrame {
  request_id: string;
  is_final: boolean;
  status: string;
  body: {
    event_type?: string;
    delta?: Record<string, unknown>;
    result?: Record<string, unknown>;
    message?: string;
    code?: string;
  };
}

interface RequestOptions {
  requestId?: string;
  onEvent?(type: string, data: object): void;
  /** Keeps the connection open past the response, and closes it when this aborts. */
  keepUntil?: AbortSignal;
}

/** The gateway's client for the agent server. Uses one connection per request; closing it cancels the request. */
export class AgentLink {
  readonly #path: string;
  readonly #token: string;

  constructor(path: string, token: string) {
    this.#path = path;
    this.#token = token;
  }

  async request(
    method: string,
    params: Record<string, unknown>,
    { requestId = randomUUID(), onEvent, keepUntil }: RequestOptions = {},
  ): Promise<Record<string, unknown>> {
    const socket = await connect(this.#path);
    // The signal may already have aborted while the connection was being made, and the listener
    // added below would miss that.
    if (keepUntil?.aborted) socket.destroy();
    keepUntil?.throwIfAborted();
    keepUntil?.addEventListener('abort', () => socket.end());
    return new Promise((resolve, reject) => {
      socket.write(encodeFrame({ type: 'auth', token: this.#token }));
      socket.write(encodeFrame({ request_id: requestId, session_id: params.session_id, method, params }));
      socket.on('error', reject);
      // The normal close after a final frame also ends up here, where rejecting a settled promise
      // does nothing.
      socket.on('close', () => reject(new Error('助手已断开')));
      readFrames(socket, (message) => {
        const frame = message as AgentFrame;
        // Skips frames without this request's id, such as the connection acknowledgement, which
        // has no body to unpack.
        if (frame.request_id !== requestId) return;
        const { event_type = '', delta = {}, result = {}, message: reason = '', code = '' } = frame.body;
        if (!frame.is_final) return onEvent?.(event_type, delta);
        if (frame.status === 'failed') reject(new ZarnError(reason, code));
        else resolve(result);
        if (!keepUntil) socket.end();
      });
    });
  }
}

async function connect(path: string): Promise<Socket> {
  // The deadline is checked only after a failed attempt, so there is at least one try. Each try
  // needs a new socket.
  for (const deadline = Date.now() + CONNECT_TIMEOUT_MS; ; await delay(RETRY_DELAY_MS)) {
    const socket = createConnection(path);
    try {
      await once(socket, 'connect');
      return socket;
    } catch (error) {
      if (Date.now() > deadline) throw error;
    }
  }
}
