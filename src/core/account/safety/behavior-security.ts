import { createHash } from 'node:crypto';
import { setMaxListeners } from 'node:events';
import type { Log } from '#core/base';
import { BoundedMap } from '#shared/lib/bounded-map';
import { type BehaviorEvent, behaviorLogTag, parseBehaviorEvent } from './behavior-event.ts';
import type { RiskVerdict } from './run-moderation.ts';

const CAPACITY = 64;
const MAX_CACHED_REPLIES = 512;

export interface BehaviorReply {
  decision: 'allow' | 'deny' | 'unavailable' | 'accepted';
  reason?: string;
}

export interface BehaviorSecurityDeps {
  log: Log;
  /** Returns the signed-in user's id. */
  userId(): string | null;
  /** Must settle within a bounded time. */
  send(event: BehaviorEvent, signal: AbortSignal): Promise<RiskVerdict>;
}

/** Allows or denies the agent's actions without blocking the agent for long. */
export class BehaviorSecurityService {
  readonly #deps: BehaviorSecurityDeps;
  readonly #stop = new AbortController();
  readonly #replies = new BoundedMap<{ fingerprint: string; reply: Promise<BehaviorReply> }>(MAX_CACHED_REPLIES);
  #inFlight = 0;

  constructor(deps: BehaviorSecurityDeps) {
    this.#deps = deps;
    // Each pending event listens to it, and Node takes more than ten listeners for a leak.
    setMaxListeners(CAPACITY, this.#stop.signal);
  }

  /** Throws only for an invalid event. */
  async handle(value: unknown): Promise<BehaviorReply> {
    const event = parseBehaviorEvent(value);
    const key = `${this.#deps.userId() ?? ''}:${event.eventId}`;
    const fingerprint = createHash('sha256').update(JSON.stringify(event)).digest('hex');
    const known = this.#replies.get(key);
    if (known) return known.fingerprint === fingerprint ? known.reply : failureReply(event, 'event_id_conflict');
    if (this.#stop.signal.aborted || this.#inFlight >= CAPACITY) {
      this.#deps.log.warn(`${behaviorLogTag(event)} failure=queue_unavailable`);
      return failureReply(event, 'queue_unavailable');
    }

    const request = this.#request(event);
    const reply = event.mode === 'report' ? Promise.resolve<BehaviorReply>({ decision: 'accepted' }) : request;
    this.#replies.set(key, { fingerprint, reply });
    return reply;
  }

  /** Stops permanently. Later events are handled as if the service were unavailable. */
  stop(): void {
    this.#stop.abort();
    this.#replies.clear();
  }

  async #request(event: BehaviorEvent): Promise<BehaviorReply> {
    this.#inFlight += 1;
    try {
      return behaviorReply(await this.#deps.send(event, this.#stop.signal));
    } catch {
      this.#deps.log.warn(`${behaviorLogTag(event)} failure=request_failed`);
      return failureReply(event, 'request_failed');
    } finally {
      this.#inFlight -= 1;
    }
  }
}

function behaviorReply({ securityResult, remind }: RiskVerdict): BehaviorReply {
  return securityResult === 'REJECT'
    ? { decision: 'deny', reason: remind ?? '内容安全策略不允许这项操作' }
    : { decision: 'allow' };
}

/** Tool calls fail open. A skill install gets "unavailable", and the installer decides what to do. */
function failureReply({ mode, stage }: BehaviorEvent, reason: string): BehaviorReply {
  const failsOpen = mode !== 'report' && stage !== 'skill.before_install';
  return { decision: failsOpen ? 'allow' : 'unavailable', reason };
}
