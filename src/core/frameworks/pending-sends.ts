import { randomUUID } from 'node:crypto';
import type { AgentFramework, ChatSendControl } from './contract.ts';
import { FrameworkError } from './errors.ts';

/** A send that hasn't finished yet. */
export interface PendingChatSend {
  readonly framework: AgentFramework;
  readonly control: ChatSendControl;
  /** Set just before the framework is called. */
  dispatched: boolean;
  /** Resolves once all earlier sends in the conversation have finished. */
  readonly ready: Promise<void>;
  /** Throws if the send was cancelled. */
  check(): void;
  finish(): void;
}

interface OpenSend extends PendingChatSend {
  cancel(reason: Error): void;
  done: Promise<void>;
}

/** Keeps each conversation's sends in order. */
export class PendingChatSends {
  readonly #open = new Map<string, Set<OpenSend>>();

  begin(conversationId: string, framework: AgentFramework): PendingChatSend {
    const sends = this.#open.get(conversationId) ?? new Set();
    this.#open.set(conversationId, sends);

    const abort = new AbortController();
    let settle = () => {};
    const done = new Promise<void>((resolve) => {
      settle = resolve;
    });
    const send: OpenSend = {
      framework,
      control: { requestId: randomUUID(), signal: abort.signal },
      dispatched: false,
      ready: Promise.all([...sends].map((earlier) => earlier.done)).then(() => undefined),
      done,
      cancel: (reason) => abort.abort(reason),
      check: () => abort.signal.throwIfAborted(),
      finish: () => {
        sends.delete(send);
        if (sends.size === 0 && this.#open.get(conversationId) === sends) this.#open.delete(conversationId);
        settle();
      },
    };
    sends.add(send);
    return send;
  }

  cancelAll(): void {
    for (const conversationId of this.#open.keys()) this.cancel(conversationId);
  }

  has(conversationId: string): boolean {
    return this.#open.has(conversationId);
  }

  /** Cancels every open send and returns the frameworks that were already called. */
  cancel(conversationId: string, reason: Error = new FrameworkError('任务已取消', 'CANCELLED')): AgentFramework[] {
    const sends = [...(this.#open.get(conversationId) ?? [])];
    for (const send of sends) send.cancel(reason);
    return [...new Set(sends.filter((send) => send.dispatched).map((send) => send.framework))];
  }
}
