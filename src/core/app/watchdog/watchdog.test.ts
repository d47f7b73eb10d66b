/*
 * Exercises stall detection, the resource and profile summaries, and the sampling profiler. The
 * watchdog tests move a fake clock and call tick directly, so no timer runs and the stall lengths
 * are exact. The profiler tests use both the real inspector and a fake session that leaves one
 * command unanswered. Log lines are collected in a shared array that is emptied before each test.
 */
import type { Profiler } from 'node:inspector';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { summarize } from './active-resources.ts';
import { summarizeCpuProfile } from './cpu-profile.ts';
import { LoopProfiler, loopProfilerEnabled } from './loop-profiler.ts';
import { type LoopWatchdogOptions, createLoopWatchdog } from './loop-watchdog.ts';
import type { ProfilerSession } from './profiler-session.ts';

const lines: string[] = [];
const logger = {
  warn: (line: string) => void lines.push(`WARN ${line}`),
  error: (line: string) => void lines.push(`ERROR ${line}`),
};
beforeEach(() => void lines.splice(0));
afterEach(() => vi.unstubAllEnvs());

function watchdog(options: Partial<LoopWatchdogOptions> = {}) {
  let time = Date.parse('2024-03-06T16:00:00Z');
  let cpu = 0;
  const onAudit = vi.fn();
  const onRecovered = vi.fn();
  const { tick } = createLoopWatchdog({
    intervalMs: 50,
    warnMs: 100,
    errorMs: 1000,
    now: () => time,
    // In microseconds: 750 ms of CPU time becomes 525,000 user and 225,000 system.
    cpuUsage: () => ({ user: cpu * 700, system: cpu * 300 }),
    describeHandles: () => '[Timer:3]',
    describeRequests: () => '[]',
    describeIpc: () => 'ipcInFlight=[chat.send(9ms)]',
    logger,
    onAudit,
    onRecovered,
    ...options,
  });
  const tickAfter = (ms: number, cpuMs = 0) => {
    time += ms;
    cpu += cpuMs;
    tick();
  };
  return { tickAfter, onAudit, onRecovered };
}

test('logs a short stall as a warning, and a long one as an error with an audit record', () => {
  const { tickAfter, onAudit, onRecovered } = watchdog();
  // The 50 ms interval is raised to the 200 ms minimum, so these two ticks are 0 and 99 ms late,
  // just under the 100 ms limit.
  tickAfter(200);
  tickAfter(299);
  expect(lines).toEqual([]);
  tickAfter(320);
  expect(lines.splice(0)).toEqual([expect.stringMatching(/^WARN \[loop-drift\] blocked=120ms /)]);
  expect(onAudit).not.toHaveBeenCalled();
  // 1700 ms less the interval leaves 1500 ms, and 750 ms of CPU time is half of that. The ticks
  // add up to 2519 ms, so the stall lasts from 1.019 s to 2.519 s after the start.
  tickAfter(1700, 750);
  expect(lines).toEqual([
    'ERROR [loop-drift] blocked=1500ms since=20240307T000001 until=20240307T000002 cpuDuring=750ms cpuPct=50% ' +
      'handles=[Timer:3] requests=[] slow=[] ipcInFlight=[chat.send(9ms)]',
  ]);
  expect(onAudit).toHaveBeenCalledOnce();
  expect(onRecovered).toHaveBeenCalledTimes(2);
});

test('reports no further stall after the clock is set back', () => {
  const { tickAfter } = watchdog();
  tickAfter(5000);
  // The negative gap is no stall itself, but it puts the start of the next stall almost an hour
  // before the reported one, so that stall is skipped.
  tickAfter(-3_600_000);
  tickAfter(5000);
  expect(lines).toHaveLength(1);
});

test('a callback that throws does not prevent the other callbacks', () => {
  const fail = () => {
    throw new Error('broken');
  };
  const { tickAfter, onRecovered } = watchdog({
    logger: { warn: fail, error: fail },
    describeIpc: fail,
    onAudit: fail,
  });
  // This is 4800 ms late, long enough to reach the audit callback too.
  tickAfter(5000);
  expect(onRecovered).toHaveBeenCalledOnce();
});

test('summarizes active resources by type, most frequent first', () => {
  expect(summarize(['Socket', 'Timer', 'Timer', 'Timer'])).toBe('[Timer:3,Socket:1]');
  expect(summarize([])).toBe('[]');
  // There are twelve types, but the text stops after eight; equal counts keep the order of first
  // appearance.
  expect(summarize([...'abcdefghijkl', 'l'])).toBe('[l:2,a:1,b:1,c:1,d:1,e:1,f:1,g:1]');
});

/** The root calls "main" and "b"; "main" calls "parse". */
const PROFILE: Profiler.Profile = {
  nodes: ['(root)', 'main', 'parse', 'b'].map((functionName, index) => ({
    id: index + 1,
    callFrame: {
      functionName,
      scriptId: '1',
      url: index ? 'file:///app/core/main.js' : '',
      lineNumber: 9,
      columnNumber: 0,
    },
    children: [[2, 4], [3], [], []][index],
  })),
  samples: [3, 3, 4, 3, 4],
  timeDeltas: [0, 100_000, 100_000, 100_000, 100_000],
  startTime: 0,
  endTime: 400_000,
};
const PARSE = 'parse (main.js:10) <- main (main.js:10) <- (root)';
const B = 'b (main.js:10) <- (root)';

test('summarizes only the samples taken during the stall', () => {
  const stacks = (blockedMs: number, profile = PROFILE) =>
    summarizeCpuProfile(profile, blockedMs).top.map(({ frames, pct }) => `${frames} ${pct}`);
  expect(stacks(9999)).toEqual([`${PARSE} 60`, `${B} 40`]);
  // The last 200 ms start at the third sample, so b has two of three samples.
  expect(stacks(200)).toEqual([`${B} 66.7`, `${PARSE} 33.3`]);
  expect(stacks(0)).toEqual([`${B} 100`]);
  // Id 99 has no node, so its stack is unknown.
  expect(stacks(100, { ...PROFILE, samples: [1, 1, 1, 4, 99] })).toEqual([`${B} 50`, '(unknown) 50']);
  // With no deltas, the length comes from the start and end times.
  const untimed = { ...PROFILE, timeDeltas: undefined };
  expect(summarizeCpuProfile(untimed, 9999)).toMatchObject({ profileMs: 400, windowSamples: 5 });
});

test('ZARN_LOOP_PROFILE disables the profiler', () => {
  const enabled = [undefined, '1', ' OFF ', 'false', '0'].map((value) => {
    vi.stubEnv('ZARN_LOOP_PROFILE', value);
    return loopProfilerEnabled();
  });
  expect(enabled).toEqual([true, true, false, false, false]);
});

test('captures two stalls in sequence with the real profiler', async () => {
  const profiler = new LoopProfiler({ logger });
  await profiler.start();
  function burnTime() {
    // Outlasts the 1500 ms that the captures ask about, so the first window falls within this
    // loop.
    const end = performance.now() + 1600;
    while (performance.now() < end) JSON.parse(JSON.stringify(PROFILE));
  }
  burnTime();
  await Promise.all([profiler.capture(1500), profiler.capture(1500)]);
  expect(lines).toHaveLength(2);
  // The second profile starts after the busy loop, so just the first line must name it.
  expect(lines[0]).toMatch(
    /^WARN \[loop-profile\] blocked=1500ms profileMs=\d+ windowSamples=\d+ top=\[burnTime \(watchdog/,
  );
  profiler.stop();
  await profiler.capture(500);
  expect(lines).toHaveLength(2);
});

test('logs a profiler timeout and restarts sampling', async () => {
  const posted: string[] = [];
  const session: ProfilerSession = {
    connect: () => undefined,
    disconnect: () => void posted.push('disconnect'),
    post(command, done) {
      posted.push(command);
      // Leaves the stop command unanswered to force the timeout.
      if (command !== 'Profiler.stop') done(null);
    },
  };
  const profiler = new LoopProfiler({ logger, createSession: () => session, postTimeoutMs: 1 });
  await profiler.start();
  await profiler.capture(500);
  // The requested 1 ms is raised to the 10 ms minimum.
  expect(lines).toEqual(['WARN [loop-profile] 取 profile 失败: Profiler.stop 超时（10ms 未回调）']);
  expect(posted).toEqual(['Profiler.enable', 'Profiler.start', 'Profiler.stop', 'Profiler.start']);
  profiler.stop();
  expect(posted.at(-1)).toBe('disconnect');
});
