/*
 * Matches the answers in reply frames to the memory queries waiting for them, by request id. `add`
 * registers a query and returns its promise, which `tryResolve`, `fail` or `failAll` settles
 * later. They take the entry out of the map before settling it, so a repeated answer finds nothing
 * and the id is free again.
 */
import type { Log } from '#core/base';
import { type Fields, isFields } from '#shared/lib/fields';
import type { AgentResponseFrame } from './frames.ts';
import { extractMemoryQueryResponses, isMemoryQueryAction } from './memory-frames.ts';

export interface MemoryQueryResult {
  action: string;
  requestId: string;
  ans: Fields & { ok: boolean };
}

interface PendingMemoryRequest {
  action: string;
  resolve(result: MemoryQueryResult): void;
  reject(error: Error): void;
}

/** The memory queries that were written to the current socket and wait for their answers. */
export class PendingMemoryRequests {
  readonly #pending = new Map<string, PendingMemoryRequest>();
  readonly #logger: Pick<Log, 'warn'> | undefined;

  constructor(logger?: Pick<Log, 'warn'>) {
    this.#logger = logger;
  }

  get size(): number {
    return this.#pending.size;
  }

  /** Throws if the id is in use. */
  add(requestId: string, action: string): Promise<MemoryQueryResult> {
    if (this.#pending.has(requestId)) throw new Error(`memory query requestId already pending: ${requestId}`);
    return new Promise((resolve, reject) => this.#pending.set(requestId, { action, resolve, reject }));
  }

  fail(requestId: string, message: string): void {
    this.#take(requestId)?.reject(new Error(message));
  }

  failAll(message: string): void {
    // `fail` deletes the entry being visited, which a Map allows during iteration.
    for (const requestId of this.#pending.keys()) this.fail(requestId, message);
  }

  /** Returns whether the frame settled a request. */
  tryResolve(frame: AgentResponseFrame): boolean {
    // Nothing is added during the loop, since promise callbacks run only after it. A smaller size
    // at the end therefore means that a request was settled, by rejection too.
    const before = this.size;
    for (const { rpcId, payloadRequestId, action, ans } of extractMemoryQueryResponses(frame)) {
      if (!rpcId) continue;
      // With payload id `a` and rpc id `b`, request `b` is rejected and a pending `a` goes on
      // waiting.
      if (payloadRequestId && payloadRequestId !== rpcId) {
        this.fail(rpcId, 'MemoryQuery response requestId mismatch');
        this.warn(`MemoryQuery requestId 冲突 payload=${payloadRequestId} rpc=${rpcId}`);
        continue;
      }
      const request = this.#take(rpcId);
      // An answer to an unknown or already settled id is ignored without a warning.
      if (!request) continue;
      // The request has left the map by now, so each branch below must settle it, or its caller
      // would wait forever.
      if (!isMemoryQueryAction(action) || action !== request.action) {
        request.reject(new Error(`MemoryQuery action mismatch: ${request.action} != ${action}`));
        this.warn(`MemoryQuery action 不匹配 requestId=${rpcId}`);
      } else if (!isFields(ans) || typeof ans.ok !== 'boolean') {
        request.reject(new Error('MemoryQuery ans structure invalid'));
        this.warn(`MemoryQuery ans 结构非法 requestId=${rpcId}`);
      } else {
        // An answer with `ok: false` resolves as well, so callers have to check it. Naming `ok`
        // again gives the copy the checked boolean type.
        request.resolve({ action, requestId: rpcId, ans: { ...ans, ok: ans.ok } });
      }
    }
    return this.size < before;
  }

  warn(text: string): void {
    this.#logger?.warn(`[memory-sync][agent-message] ${text}`);
  }

  #take(requestId: string): PendingMemoryRequest | undefined {
    const request = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    return request;
  }
}
