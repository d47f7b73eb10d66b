import inspector from 'node:inspector';

export interface ProfilerSession {
  connect(): void;
  post(command: ProfilerCommand, done: (error: Error | null, answer?: object) => void): void;
  disconnect(): void;
}

export type ProfilerCommand = 'Profiler.enable' | 'Profiler.start' | 'Profiler.stop';

/**
 * Below 100 ms the profiler on Windows keeps a processor busy with waiting for the next sample, and everywhere
 * the thousand samples a second that it takes by itself cost more than an idle application may.
 */
const SAMPLING_INTERVAL_US = 125_000;
const BRIDGE = 'bridge';

/** This process's own profiler, made cheap enough to run at all times. */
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
      // Without any profile the profiler forgets every function, and learning them again blocks the loop for
      // tens of milliseconds. So a second profile bridges the time from one to the next.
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
