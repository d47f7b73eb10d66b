import type { GatewayCronJobRpc } from '../gateway/cron-rpc.ts';
import type { GatewayWebEvents } from '../gateway/web-client.ts';

export type CreateCronRpc = (events: GatewayWebEvents, signal: AbortSignal) => Promise<GatewayCronJobRpc>;

/** The shared gateway connection, opened on first use. */
export class GatewayLink {
  readonly #connect: CreateCronRpc;
  readonly #events: GatewayWebEvents;
  #lifetime = new AbortController();
  #rpc: Promise<GatewayCronJobRpc> | undefined;

  constructor(connect: CreateCronRpc, events: GatewayWebEvents) {
    this.#connect = connect;
    this.#events = events;
  }

  get isOpen(): boolean {
    return this.#rpc !== undefined;
  }

  /** A failed connection isn't cached, so the next call retries. */
  rpc = (): Promise<GatewayCronJobRpc> => {
    if (!this.#rpc) {
      const connecting = this.#connect(this.#events, this.#lifetime.signal);
      this.#rpc = connecting;
      connecting.catch(() => {
        if (this.#rpc === connecting) this.#rpc = undefined;
      });
    }
    return this.#rpc;
  };

  close(): void {
    const rpc = this.#rpc;
    this.#rpc = undefined;
    this.#lifetime.abort();
    this.#lifetime = new AbortController();
    void rpc?.then((each) => each.close()).catch(() => undefined);
  }
}
