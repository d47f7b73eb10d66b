import type { QueuePosition } from './copy.ts';

/** The approvals that each conversation has asked for since its turn began. */
export class ApprovalQueues {
  /** By conversation: the time at which each approval expires, in the order in which they came. */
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
    const place = [...queue.keys()].indexOf(approvalId);
    return { index: place < 0 ? queue.size + 1 : place + 1, total: Math.max(1, queue.size) };
  }
}
