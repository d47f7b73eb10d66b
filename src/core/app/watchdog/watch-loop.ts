import { type Log, formatSlowCall, measureSync, setSlowSyncSink } from '#core/base';
import { LoopProfiler, loopProfilerEnabled } from './loop-profiler.ts';
import { type LoopDriftEvent, createLoopWatchdog } from './loop-watchdog.ts';

export interface LoopWatchDeps {
  log: Log;
  /** Describes the in-flight and recent slow bridge calls. */
  describeIpc(): string;
  /** Called when the computer wakes from sleep. */
  onResume(): void;
}

// Starting the profiler indexes every function, which would slow down startup.
const PROFILER_DELAY_MS = 3000;
const BLOCK_DELAY_MS = 5000;
/** A longer stall means that the computer has slept. */
const SLEEP_MS = 10_000;

/** Logs every event loop stall with its cause. Returns a function that stops watching. */
export function watchLoop({ log, describeIpc, onResume }: LoopWatchDeps): () => void {
  setSlowSyncSink((record) => log.warn(`[slow-call] ${formatSlowCall(record)}`));
  const profiler = new LoopProfiler({ logger: log });
  const watchdog = createLoopWatchdog({
    logger: log,
    describeIpc,
    onAudit: (event) => auditStall(log, event),
    onRecovered({ blockedMs }) {
      void profiler.capture(blockedMs);
      if (blockedMs > SLEEP_MS) onResume();
    },
  });
  watchdog.start();
  if (loopProfilerEnabled()) setTimeout(() => void profiler.start(), PROFILER_DELAY_MS).unref();
  scheduleLoopBlockInjection();
  return () => {
    watchdog.stop();
    profiler.stop();
  };
}

function auditStall(log: Log, event: LoopDriftEvent): void {
  const { blockedMs, startedAt, recoveredAt, cpuDuringMs, cpuPct, handles, requests, slow } = event;
  log.writeAudit({
    event: 'main.loop_drift',
    source: 'main',
    result: 'failed',
    details: {
      blockedMs: Math.round(blockedMs),
      startedAt: new Date(startedAt).toISOString(),
      recoveredAt: new Date(recoveredAt).toISOString(),
      cpuDuringMs,
      cpuPct,
      handles,
      requests,
      slow: slow.recent
        .slice(-3)
        .map(({ label, ms, detail }) => ({ label, ms: Math.round(ms), ...(detail && { detail }) })),
    },
  });
}

/** Blocks the loop once for ZARN_LOOP_BLOCK_MS, to test stall reporting. */
function scheduleLoopBlockInjection(delayMs = BLOCK_DELAY_MS): void {
  const blockMs = Number(process.env.ZARN_LOOP_BLOCK_MS);
  if (blockMs > 0) setTimeout(() => measureSync('loop.block', () => blockLoop(blockMs)), delayMs).unref();
}

function blockLoop(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
