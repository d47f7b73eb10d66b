import type { GatewayCronJobRpc } from '../gateway/cron-rpc.ts';
import type { GatewayWebEvents } from '../gateway/web-client.ts';

export type ConnectGateway = (events: GatewayWebEvents, signal: AbortSignal) => Promise<GatewayCronJobRpc>;

/** The shared gateway connection, opened on first use. */
export class GatewayLink {
  readonly #connect: ConnectGateway;
  readonly #events: GatewayWebEvents;
  #use = new AbortController();
  #rpc: Promise<GatewayCronJobRpc> | undefined;

  constructor(connect: ConnectGateway, events: GatewayWebEvents) {
    this.#connect = connect;
    this.#events = events;
  }

  /** A failed connection isn't cached, so the next call retries. */
  rpc = (): Promise<GatewayCronJobRpc> => {
    if (!this.#rpc) {
      const connecting = this.#connect(this.#events, this.#use.signal);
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
    this.#use.abort();
    this.#use = new AbortController();
    void rpc?.then((each) => each.close()).catch(() => undefined);
  }
}
