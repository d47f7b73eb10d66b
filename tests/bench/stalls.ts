import { RECORD_FRAMES } from './frames.ts';
import type { PageTools } from './page-tools.ts';

/** The longest stalls, in milliseconds. */
export interface Stalls {
  /** Returns the longest one since the last call. */
  take(): Promise<number>;
  /** The longest one of all calls. */
  readonly longest: number;
}

export async function watchFrames(page: PageTools): Promise<Stalls> {
  await page.evaluate(RECORD_FRAMES);
  return stallsOf(() => page.evaluate('[longestFrame, (longestFrame = 0)][0]'));
}

/** Watches the core's event loop through its inspector. */
export async function watchLoop(core: PageTools): Promise<Stalls> {
  await core.evaluate(`{
    globalThis.loopDelay = process.getBuiltinModule('perf_hooks').monitorEventLoopDelay({ resolution: 5 });
    loopDelay.enable();
  }`);
  return stallsOf(() => core.evaluate('[loopDelay.max / 1e6, loopDelay.reset()][0]'));
}

function stallsOf(read: () => Promise<number>): Stalls {
  let longest = 0;
  return {
    async take() {
      const latest = await read();
      longest = Math.max(longest, latest);
      return latest;
    },
    get longest() {
      return longest;
    },
  };
}
