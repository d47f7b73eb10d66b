import { setImmediate as yieldToEventLoop } from 'node:timers/promises';

const SLICE_MS = 10;

/** Returns a function to await between steps that do no I/O. It lets the event loop run whenever a slice is used up. */
export function createPause(): () => Promise<void> {
  let pause = { at: Date.now(), done: Promise.resolve() };
  return () => {
    // All workers wait for the same pause, or the other one would keep the event loop busy.
    if (Date.now() - pause.at >= SLICE_MS) pause = { at: Date.now(), done: yieldToEventLoop() };
    return pause.done;
  };
}
