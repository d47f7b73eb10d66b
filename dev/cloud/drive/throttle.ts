import { setTimeout as sleep } from 'node:timers/promises';
import type { DriveControl } from './control.ts';

/** A pipeline step that keeps to the control's current speed limit. */
export function throttle(control: () => DriveControl) {
  return async function* (chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      const { bytesPerSecond } = control();
      if (bytesPerSecond) await sleep((chunk.length / bytesPerSecond) * 1000);
      yield chunk;
    }
  };
}
