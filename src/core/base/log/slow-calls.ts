/**
 * Times synchronous and asynchronous work, keeps the latest slow calls and running totals, and
 * hands slow calls to one optional sink. A measurement opens a record in begin, runs the work,
 * then closes the record in end, which also adds it to the totals; a record at or above the
 * threshold goes on to recordSlow. Synchronous calls are also listed while they run, so a snapshot
 * taken in the middle shows them. The state lives in the closure of createSlowCallRecorder, and
 * the module exports the functions of one shared instance.
 */
export interface SlowSyncRecord {
  /** The kind of work, such as "sqlite.write". */
  label: string;
  /** What the call operated on. */
  detail?: string;
  /**
   * Stays 0 until the call ends. A snapshot fills in the time elapsed so far for calls in flight.
   */
  ms: number;
  /** Wall-clock time, in milliseconds. */
  wallStartedAt: number;
  /**
   * Read from the recorder's clock, performance.now() by default, so it can be compared with
   * endedAt but not with wallStartedAt.
   */
  startedAt: number;
  endedAt: number;
  /** The callers, innermost first. */
  stack?: string;
}

export interface SlowSyncSnapshot {
  /**
   * Holds synchronous calls only, since measureAsync doesn't add its records here.
   */
  inFlight: SlowSyncRecord[];
  /** The most recent slow calls, oldest first. */
  recent: SlowSyncRecord[];
  /** Totals for all measured calls in the current time window. */
  stats: { count: number; totalMs: number; maxMs: number; windowMs: number; windowStart: number };
}

export type SlowSyncSink = (record: SlowSyncRecord) => void;

const DEFAULT_THRESHOLD_MS = 500;
const DEFAULT_STACK_MS = 2000;
const DEFAULT_WINDOW_MS = 5 * 60 * 1000;
const RECENT_LIMIT = 32;
const STACK_FRAMES = 3;

/** Measures work that may block the event loop, so that stall reports can name the cause. */
export function createSlowCallRecorder(now: () => number = () => performance.now()) {
  const inFlight: SlowSyncRecord[] = [];
  const recent: SlowSyncRecord[] = [];
  let stats = emptyStats(now());
  let sink: SlowSyncSink | undefined;
  let reporting = false;
  // Undefined means that the setting has not been read yet; 0 means that measuring is off.
  let thresholdMs: number | undefined;

  /** The setting is read once, at the first measurement. */
  const isMeasuring = () => (thresholdMs ??= readThreshold(process.env.ZARN_SLOW_SYNC_MS)) > 0;

  function measureSync<T>(label: string, run: () => T): T;
  function measureSync<T>(label: string, detail: string | undefined, run: () => T): T;
  function measureSync<T>(label: string, ...rest: [() => T] | [string | undefined, () => T]): T {
    // A single remaining argument is the function itself, called without a detail.
    const [detail, run] = rest.length === 1 ? [undefined, rest[0]] : rest;
    // Don't measure inside the sink, which could recurse forever.
    if (!isMeasuring() || reporting) return run();
    const record = begin(label, detail);
    inFlight.push(record);
    try {
      return run();
    } finally {
      // Nested calls end in reverse order, so the search from the end finds the record at once.
      // This also runs when the work throws, or the record would stay in flight forever.
      inFlight.splice(inFlight.lastIndexOf(record), 1);
      end(record);
      // The caller is still on the stack here because the call was synchronous. Passing
      // measureSync drops its own frame and those above it.
      if (record.ms >= DEFAULT_STACK_MS) record.stack = captureStack(measureSync);
      if (record.ms >= thresholdMs!) recordSlow(record);
    }
  }

  function measureAsync<T>(label: string, run: () => Promise<T>): Promise<T>;
  function measureAsync<T>(label: string, detail: string | undefined, run: () => Promise<T>): Promise<T>;
  async function measureAsync<T>(
    label: string,
    ...rest: [() => Promise<T>] | [string | undefined, () => Promise<T>]
  ): Promise<T> {
    const [detail, run] = rest.length === 1 ? [undefined, rest[0]] : rest;
    if (!isMeasuring()) return run();
    const record = begin(label, detail);
    try {
      return await run();
    } finally {
      end(record);
      if (record.ms >= thresholdMs!) recordSlow(record);
    }
  }

  function begin(label: string, detail: string | undefined): SlowSyncRecord {
    const startedAt = now();
    // An undefined or empty detail leaves the property out altogether.
    return { label, ...(detail && { detail }), ms: 0, wallStartedAt: Date.now(), startedAt, endedAt: startedAt };
  }

  function end(record: SlowSyncRecord): void {
    record.endedAt = now();
    record.ms = record.endedAt - record.startedAt;
    // The window restarts only when a call ends, and that call counts toward the new one. With a
    // window begun at 0, a call ending at 300000 still joins it, while one ending at 300001 opens
    // the next.
    if (record.endedAt - stats.windowStart > DEFAULT_WINDOW_MS) stats = emptyStats(record.endedAt);
    stats.count += 1;
    stats.totalMs += record.ms;
    stats.maxMs = Math.max(stats.maxMs, record.ms);
  }

  function recordSlow(record: SlowSyncRecord): void {
    recent.push(record);
    if (recent.length > RECENT_LIMIT) recent.shift();
    // A call recorded while the sink runs is kept in the list but not reported, so the sink is
    // never re-entered.
    if (reporting) return;
    reporting = true;
    try {
      sink?.(record);
    } catch {
      // A failing sink must not affect the result of the measured call.
    } finally {
      reporting = false;
    }
  }

  // Returns copies, so that changing a snapshot doesn't touch the recorder. A call in flight since
  // 1000 shows 250 ms when the clock reads 1250.
  function slowSyncSnapshot(): SlowSyncSnapshot {
    const time = now();
    return {
      inFlight: inFlight.map((record) => ({ ...record, ms: time - record.startedAt })),
      recent: recent.map((record) => ({ ...record })),
      stats: { ...stats },
    };
  }

  return {
    measureSync,
    measureAsync,
    slowSyncSnapshot,
    /** Sets the callback that receives each slow call. */
    setSlowSyncSink(receiver: SlowSyncSink): void {
      sink = receiver;
    },
  };
}

/** One recorder per thread, since each thread has one event loop. */
export const { measureSync, measureAsync, slowSyncSnapshot, setSlowSyncSink } = createSlowCallRecorder();

export function formatSlowSyncSummary({ inFlight, recent, stats }: SlowSyncSnapshot = slowSyncSnapshot()): string {
  // Only the three newest slow calls compete with those in flight. With 900 in flight and 600,
  // 1200 and 700 recent, the result is 1200, 900, 700.
  const longest = [...inFlight, ...recent.slice(-3)].toSorted((a, b) => b.ms - a.ms).slice(0, 3);
  if (longest.length === 0) return 'slow=[]';
  const { count, totalMs, maxMs } = stats;
  const totals = `count=${count} total=${Math.round(totalMs)}ms max=${Math.round(maxMs)}ms`;
  return `slow=[${longest.map(formatSlowCall).join(' ; ')}] stats5m={${totals}}`;
}

/** "sqlite.write 812ms detail=artifact:prune stack=…" */
export function formatSlowCall({ label, ms, detail, stack }: SlowSyncRecord): string {
  return [`${label} ${Math.round(ms)}ms`, detail && `detail=${detail}`, stack && `stack=${stack}`]
    .filter(Boolean)
    .join(' ');
}

function emptyStats(windowStart: number): SlowSyncSnapshot['stats'] {
  return { count: 0, totalMs: 0, maxMs: 0, windowMs: DEFAULT_WINDOW_MS, windowStart };
}

/**
 * An unset, blank, negative or non-numeric setting gives 500. "off", "false" and "0" give 0, which
 * isMeasuring takes as disabled.
 */
function readThreshold(setting = ''): number {
  const text = setting.trim().toLowerCase();
  if (text === 'off' || text === 'false') return 0;
  const ms = Number(text);
  return text !== '' && Number.isFinite(ms) && ms >= 0 ? ms : DEFAULT_THRESHOLD_MS;
}

function captureStack(below: (...args: never[]) => unknown): string {
  const holder: { stack?: string } = {};
  Error.captureStackTrace(holder, below);
  // The first line of a stack is its heading, not a frame.
  const [, ...frames] = holder.stack?.split('\n') ?? [];
  return frames
    .slice(0, STACK_FRAMES)
    .map((frame) => frame.trim())
    .join(' <- ');
}
