import {
  type Log,
  type SlowSyncSnapshot,
  formatSlowSyncSummary,
  slowSyncSnapshot,
  formatLogPipeTime,
} from '#core/base';
import { defaultHandles, defaultRequests } from './active-resources.ts';

/** One stall of the event loop. */
export interface LoopDriftEvent {
  /** How late the timer fired. */
  blockedMs: number;
  startedAt: number;
  recoveredAt: number;
  handles: string;
  requests: string;
  slow: SlowSyncSnapshot;
  ipc: string;
  /** CPU time used during the stall. Near zero if the process was waiting or the computer was asleep. */
  cpuDuringMs: number;
  cpuPct: number;
  summary: string;
}

export interface LoopWatchdogOptions {
  intervalMs?: number;
  warnMs?: number;
  errorMs?: number;
  /** Wall-clock time. */
  now?(): number;
  describeHandles?(): string;
  describeRequests?(): string;
  describeIpc?(): string;
  /** In microseconds. */
  cpuUsage?(): { user: number; system: number };
  logger: Pick<Log, 'warn' | 'error'>;
  /** Called for stalls of at least `errorMs`. */
  onAudit?(event: LoopDriftEvent): void;
  /** Called for every reported stall. */
  onRecovered?(event: LoopDriftEvent): void;
}

const MIN_INTERVAL_MS = 200;
const DEFAULT_INTERVAL_MS = 250;
const DEFAULT_WARN_MS = 250;
const DEFAULT_ERROR_MS = 1000;

/** Detects stalls with a timer that fires late. The blocking code has finished by then, so it is recorded elsewhere. */
export function createLoopWatchdog(options: LoopWatchdogOptions) {
  const { logger, warnMs = DEFAULT_WARN_MS, errorMs = DEFAULT_ERROR_MS } = options;
  const { now = Date.now, cpuUsage = () => process.cpuUsage() } = options;
  const { describeHandles = defaultHandles, describeRequests = defaultRequests, describeIpc = () => '' } = options;
  const intervalMs = Math.max(MIN_INTERVAL_MS, options.intervalMs ?? DEFAULT_INTERVAL_MS);
  let timer: NodeJS.Timeout | undefined;
  let lastTick = now();
  let lastCpuMs = cpuMs();
  let lastReported = -Infinity;

  function cpuMs(): number {
    const { user, system } = cpuUsage();
    return (user + system) / 1000;
  }

  function tick(): void {
    const time = now();
    const gap = time - lastTick;
    lastTick = time;
    const cpu = cpuMs();
    const cpuUsedMs = cpu - lastCpuMs;
    lastCpuMs = cpu;

    const blockedMs = gap - intervalMs;
    const startedAt = time - blockedMs;
    // After the clock is set back, skip stalls until it passes the last reported one.
    if (!(blockedMs >= warnMs) || startedAt <= lastReported) return;
    lastReported = startedAt;
    const event = describe({ blockedMs, startedAt, recoveredAt: time }, cpuUsedMs);
    const isLong = blockedMs >= errorMs;
    ignoreErrors(() => logger[isLong ? 'error' : 'warn'](`[loop-drift] ${event.summary}`));
    if (isLong) ignoreErrors(() => options.onAudit?.(event));
    ignoreErrors(() => options.onRecovered?.(event));
  }

  function describe(
    stall: Pick<LoopDriftEvent, 'blockedMs' | 'startedAt' | 'recoveredAt'>,
    cpuUsedMs: number,
  ): LoopDriftEvent {
    const cpuDuringMs = Math.max(0, Math.round(cpuUsedMs));
    const event = {
      ...stall,
      handles: ignoreErrors(describeHandles),
      requests: ignoreErrors(describeRequests),
      slow: slowSyncSnapshot(),
      ipc: ignoreErrors(describeIpc),
      cpuDuringMs,
      cpuPct: stall.blockedMs > 0 ? Math.round((cpuDuringMs * 100) / stall.blockedMs) : 0,
    };
    return { ...event, summary: summary(event) };
  }

  return {
    tick,
    start(): void {
      if (timer) return;
      lastTick = now();
      timer = setInterval(tick, intervalMs).unref();
    },
    stop(): void {
      clearInterval(timer);
      timer = undefined;
    },
    isRunning: () => timer !== undefined,
  };
}

function summary(event: Omit<LoopDriftEvent, 'summary'>): string {
  const { blockedMs, startedAt, recoveredAt, cpuDuringMs, cpuPct, handles, requests, slow, ipc } = event;
  const time = (ms: number) => formatLogPipeTime(new Date(ms));
  return [
    `blocked=${Math.round(blockedMs)}ms since=${time(startedAt)} until=${time(recoveredAt)}`,
    `cpuDuring=${cpuDuringMs}ms cpuPct=${cpuPct}% handles=${handles} requests=${requests}`,
    formatSlowSyncSummary(slow),
    ...(ipc ? [ipc] : []),
  ].join(' ');
}

/** A callback that throws must not stop the watchdog. */
function ignoreErrors<T>(call: () => T): T | '' {
  try {
    return call();
  } catch {
    return '';
  }
}
