import inspector from 'node:inspector';

export interface ProfilerSession {
  connect(): void;
  post(command: ProfilerCommand, done: (error: Error | null, result?: object) => void): void;
  disconnect(): void;
}

export type ProfilerCommand = 'Profiler.enable' | 'Profiler.start' | 'Profiler.stop';

/**
 * Below 100 ms the profiler busy-waits between samples on Windows. The default of 1,000 samples per second also
 * costs too much CPU for an idle application on any system.
 */
const SAMPLING_INTERVAL_US = 125_000;
const BRIDGE = 'bridge';

/** Opens a profiler session on this process that is cheap enough to run continuously. */
export function openProfilerSession(): ProfilerSession {
  const session = new inspector.Session();
  let isBridged = false;
  return {
    connect: () => session.connect(),
    post(command, done) {
      if (command === 'Profiler.enable') {
        session.post('Profiler.enable');
        session.post('Profiler.setSamplingInterval', { interval: SAMPLING_INTERVAL_US }, done);
        return;
      }
      // With no active profile V8 drops its code map, and rebuilding it blocks the loop for tens of
      // milliseconds. A second profile therefore covers the gap between stop and start.
      if (command === 'Profiler.stop') {
        inspector.console.profile(BRIDGE);
        isBridged = true;
      }
      session.post(command, done);
      if (command === 'Profiler.start' && isBridged) {
        inspector.console.profileEnd(BRIDGE);
        isBridged = false;
      }
    },
    disconnect: () => session.disconnect(),
  };
}
