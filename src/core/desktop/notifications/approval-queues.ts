import type { QueuePosition } from './copy.ts';

/** The approvals requested in each conversation's current turn. */
export class ApprovalQueues {
  /** Conversation id to approval id to expiry time, in order of arrival. */
  readonly #queues = new Map<string, Map<string, number>>();

  trackApprovalQueued(conversationId: string, approvalId: string, expiresAtMs: number): void {
    const queue = this.#queues.get(conversationId) ?? new Map<string, number>();
    this.#queues.set(conversationId, queue.set(approvalId, expiresAtMs));
  }

  clear(conversationId: string): void {
    this.#queues.delete(conversationId);
  }

  approvalQueuePosition(conversationId: string, approvalId: string, now: number): QueuePosition {
    const queue = this.#queues.get(conversationId);
    if (!queue) return { index: 1, total: 1 };
    for (const [id, expiresAtMs] of queue) if (expiresAtMs > 0 && expiresAtMs < now) queue.delete(id);
    const position = [...queue.keys()].indexOf(approvalId);
    return { index: position < 0 ? queue.size + 1 : position + 1, total: Math.max(1, queue.size) };
  }
}
