import {
  type Log,
  type SlowSyncSnapshot,
  formatSlowSyncSummary,
  slowSyncSnapshot,
  formatLogPipeTime,
} from '#core/base';
import { defaultHandles, defaultRequests } from './active-resources.ts';

/** One time that the event loop stood still. */
export interface LoopDriftEvent {
  /** How much later than due the loop came back to its timers. */
  blockedMs: number;
  startedAt: number;
  recoveredAt: number;
  handles: string;
  requests: string;
  slow: SlowSyncSnapshot;
  ipc: string;
  /** What the process computed meanwhile: near nothing when it only waited, or the computer slept. */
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
  /** Gets the long ones. */
  onAudit?(event: LoopDriftEvent): void;
  /** Gets every one that was reported. */
  onRecovered?(event: LoopDriftEvent): void;
}

const MIN_INTERVAL_MS = 200;
const DEFAULT_INTERVAL_MS = 250;
const DEFAULT_WARN_MS = 250;
const DEFAULT_ERROR_MS = 1000;

/** A timer that notices when it fires late. What held it up has ended by then, so others must remember it. */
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
    // Neither lateness nor order can be told while the clock is set back.
    if (!(blockedMs >= warnMs) || startedAt <= lastReported) return;
    lastReported = startedAt;
    const event = describe({ blockedMs, startedAt, recoveredAt: time }, cpuUsedMs);
    const isLong = blockedMs >= errorMs;
    quietly(() => logger[isLong ? 'error' : 'warn'](`[loop-drift] ${event.summary}`));
    if (isLong) quietly(() => options.onAudit?.(event));
    quietly(() => options.onRecovered?.(event));
  }

  function describe(
    stall: Pick<LoopDriftEvent, 'blockedMs' | 'startedAt' | 'recoveredAt'>,
    cpuUsedMs: number,
  ): LoopDriftEvent {
    const cpuDuringMs = Math.max(0, Math.round(cpuUsedMs));
    const event = {
      ...stall,
      handles: quietly(describeHandles),
      requests: quietly(describeRequests),
      slow: slowSyncSnapshot(),
      ipc: quietly(describeIpc),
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

/** Whoever hears or describes a stall may fail; the watch goes on. */
function quietly<T>(call: () => T): T | '' {
  try {
    return call();
  } catch {
    return '';
  }
}
