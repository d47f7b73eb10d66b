/**
 * Records when bridge calls start and end, so that a stall report can name the calls around it.
 * beginIpcCall puts a call in the in-flight map under a new id, and endIpcCall takes it out and
 * keeps it in a bounded list if it was slow; settleTracked pairs the two around a function. A
 * snapshot is built from both collections, and the formatter turns it into one line of text.
 */
interface RunningCall {
  channel: string;
  startedAt: number;
}

interface FinishedCall {
  channel: string;
  ms: number;
  /** Wall-clock time, in milliseconds. */
  at: number;
}

export interface IpcBreadcrumbSnapshot {
  inflight: { channel: string; ms: number }[];
  recent: FinishedCall[];
}

const MIN_RECENT_MS = 50;
const MAX_RECENT = 32;
const MAX_RECENT_SHOWN = 5;

/** Tracks in-flight and recent slow bridge calls for event loop stall reports. */
export class IpcBreadcrumbs {
  readonly #now: () => number;
  readonly #inflight = new Map<number, RunningCall>();
  readonly #recent: FinishedCall[] = [];
  /**
   * Ids tell apart calls that run on the same channel at the same time.
   */
  #lastId = 0;

  constructor(now: () => number = () => performance.now()) {
    this.#now = now;
  }

  /** Tracks a call until it settles, and returns its result unchanged. */
  settleTracked<T>(channel: string, run: () => T): T {
    const id = this.beginIpcCall(channel);
    let result: T;
    try {
      result = run();
    } catch (error) {
      this.endIpcCall(id);
      throw error;
    }
    if (result instanceof Promise) {
      const end = () => this.endIpcCall(id);
      // Handling both outcomes keeps this derived promise from rejecting; the caller still sees
      // the rejection on result.
      result.then(end, end);
    } else {
      this.endIpcCall(id);
    }
    return result;
  }

  beginIpcCall(channel: string): number {
    const id = ++this.#lastId;
    this.#inflight.set(id, { channel, startedAt: this.#now() });
    return id;
  }

  endIpcCall(id: number): void {
    const call = this.#inflight.get(id);
    // A second end for the same id does nothing.
    if (!call) return;
    this.#inflight.delete(id);
    const ms = this.#now() - call.startedAt;
    if (ms < MIN_RECENT_MS) return;
    this.#recent.push({ channel: call.channel, ms, at: Date.now() });
    // Calls are added one at a time, so dropping the oldest restores the limit.
    if (this.#recent.length > MAX_RECENT) this.#recent.shift();
  }

  ipcBreadcrumbSnapshot(): IpcBreadcrumbSnapshot {
    const now = this.#now();
    return {
      inflight: Array.from(this.#inflight.values(), ({ channel, startedAt }) => ({
        channel,
        ms: Math.max(0, Math.round(now - startedAt)),
      })),
      recent: this.#recent.toSorted((a, b) => b.ms - a.ms),
    };
  }

  formatIpcBreadcrumb({ inflight, recent }: IpcBreadcrumbSnapshot = this.ipcBreadcrumbSnapshot()): string {
    const running = inflight.map(({ channel, ms }) => `${channel}(${ms}ms)`).join(',');
    const slow = recent
      .slice(0, MAX_RECENT_SHOWN)
      .map(({ channel, ms }) => `${channel} ${Math.round(ms)}ms`)
      .join(' ; ');
    return `ipcInFlight=[${running}] ipcRecent=[${slow}]`;
  }
}
