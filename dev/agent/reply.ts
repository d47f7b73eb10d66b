import { randomUUID } from 'node:crypto';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type { Send } from './frames.ts';

export interface Failure {
  code: string;
  message: string;
  status?: number;
}

export function describeFailure(error: unknown): Failure {
  const status = (error as { status?: unknown } | null)?.status;
  return {
    code: errorCode(error) ?? 'INTERNAL',
    message: errorMessage(error),
    ...(typeof status === 'number' && { status }),
  };
}

/** Sends the sequence-numbered response frames of one request. Frames after the final one are dropped. */
export class Reply {
  readonly requestId: string;
  protected readonly sessionId: string | undefined;
  protected readonly send: Send;
  protected sequence = 0;
  #isEnded = false;

  constructor(send: Send, requestId: string, sessionId?: string) {
    this.send = send;
    this.requestId = requestId;
    this.sessionId = sessionId;
  }

  accept(): void {
    this.frame({ status: 'succeeded', body: { event_type: 'chat.accepted' } });
  }

  /** Returns an id for the call at this place in the model's response. */
  nameCall(_index: number): string {
    return randomUUID();
  }

  event(eventType: string, delta: object): void {
    this.frame({ body: { event_type: eventType, delta } });
  }

  /** Called when the turn starts to wait for an answer, which arrives as a new request. */
  pause(): void {
    this.finish({ event_type: 'chat.waiting' });
  }

  /** Called when this request answers the question that paused `previous`. */
  takeOver(previous: Reply, _questionId: string): void {
    previous.finish({ event_type: 'chat.final', content: '' });
  }

  finishTurn(turnId: string, answer: string): void {
    this.finish({ event_type: 'chat.final', message_id: `${turnId}:assistant`, content: answer });
  }

  failTurn(error: unknown): void {
    this.fail(error);
  }

  finish(result: object): void {
    this.end({ status: 'succeeded', response_kind: 'e2a.complete', body: { result } });
  }

  fail(error: unknown): void {
    const details = describeFailure(error);
    const { message, code } = details;
    this.end({ status: 'failed', response_kind: 'e2a.error', body: { message, code, details } });
  }

  protected end(fields: object): void {
    this.frame({ is_final: true, ...fields });
    this.#isEnded = true;
  }

  protected frame(fields: object): void {
    if (!this.#isEnded) this.send({ ...this.header(), ...fields });
  }

  protected header(): object {
    return {
      request_id: this.requestId,
      sequence: this.sequence++,
      is_final: false,
      status: 'in_progress',
      response_kind: 'e2a.chunk',
      session_id: this.sessionId,
    };
  }
}
