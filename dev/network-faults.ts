import type { Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';

const KINDS = ['reset', 'cut', 'stall'] as const;
/** Far enough into a response to hit the middle of a model's answer. */
const MAX_OFFSET_BYTES = 16_000;

interface Fault {
  kind: (typeof KINDS)[number];
  /** How much of the response is still delivered. */
  bytesLeft: number;
  stallMs: number;
}

/** Draws network faults. The same seed gives the same series, but timing decides which request meets which. */
export class NetworkFaults {
  readonly injected = { reset: 0, cut: 0, stall: 0 };
  readonly #options: { rate: number; maxStallMs: number };
  #state: number;

  /** `rate` is the chance of a fault each time a client sends something. */
  constructor({ seed, ...options }: { seed: number; rate: number; maxStallMs: number }) {
    this.#state = seed;
    this.#options = options;
  }

  draw(): Fault | undefined {
    if (this.#random() >= this.#options.rate) return undefined;
    return {
      kind: KINDS[Math.floor(this.#random() * KINDS.length)]!,
      // Skewed towards the start, because most responses are short.
      bytesLeft: Math.floor(this.#random() ** 3 * MAX_OFFSET_BYTES),
      stallMs: this.#random() * this.#options.maxStallMs,
    };
  }

  #random(): number {
    this.#state = (Math.imul(this.#state, 1_664_525) + 1_013_904_223) >>> 0;
    return this.#state / 2 ** 32;
  }
}

/** Joins two sockets and injects the current faults, if any, into the responses. */
export function relay(client: Socket, server: Socket, currentFaults: () => NetworkFaults | undefined): void {
  let fault: Fault | undefined;
  client.on('data', () => (fault ??= currentFaults()?.draw()));
  client.pipe(server);

  const forward = async () => {
    for await (const chunk of server as AsyncIterable<Buffer>) {
      const faults = currentFaults();
      if (!faults || !fault || chunk.length <= fault.bytesLeft) {
        if (fault) fault.bytesLeft -= chunk.length;
        client.write(chunk);
        continue;
      }
      const { kind, bytesLeft, stallMs } = fault;
      fault = undefined;
      faults.injected[kind]++;
      await new Promise((resolve) => client.write(chunk.subarray(0, bytesLeft), resolve));
      if (kind === 'reset') return void client.resetAndDestroy();
      if (kind === 'cut') break;
      await sleep(stallMs);
      client.write(chunk.subarray(bytesLeft));
    }
    client.end();
  };
  forward().catch(() => client.destroy());
}
