import { errorCode, errorMessage } from '#shared/lib/errors';
import type { Send } from './frames.ts';

/** Sends the sequence-numbered response frames of one request. */
export class Reply {
  readonly requestId: string;
  readonly #sessionId: string | undefined;
  readonly #send: Send;
  #sequence = 0;

  constructor(send: Send, requestId: string, sessionId?: string) {
    this.#send = send;
    this.requestId = requestId;
    this.#sessionId = sessionId;
  }

  accept(): void {
    this.#frame(false, 'succeeded', 'e2a.chunk', { event_type: 'chat.accepted' });
  }

  event(eventType: string, delta: object): void {
    this.#frame(false, 'in_progress', 'e2a.chunk', { event_type: eventType, delta });
  }

  finish(result: object): void {
    this.#frame(true, 'succeeded', 'e2a.complete', { result });
  }

  fail(error: unknown): void {
    const message = errorMessage(error);
    const code = errorCode(error) ?? 'INTERNAL';
    const status = (error as { status?: unknown } | null)?.status;
    const details = { code, message, ...(typeof status === 'number' && { status }) };
    this.#frame(true, 'failed', 'e2a.error', { message, code, details });
  }

  #frame(isFinal: boolean, status: string, kind: string, body: object): void {
    this.#send({
      request_id: this.requestId,
      sequence: this.#sequence++,
      is_final: isFinal,
      status,
      response_kind: kind,
      ...(this.#sessionId && { session_id: this.#sessionId }),
      body,
    });
  }
}
