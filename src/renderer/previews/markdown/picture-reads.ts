import { SerialQueue, withTimeout } from '#shared/lib/async';

/** A drive that doesn't answer takes ten seconds to say so. */
const MAX_TURN_MS = 1000;

/**
 * Reading all photos of a report at once would fill the memory of the core, and the first ones would come last. But one on
 * a drive that doesn't answer holds up the others only briefly.
 */
export class PictureReads {
  readonly #turns = new SerialQueue();

  async run<T>(read: () => Promise<T>): Promise<T> {
    const { reading } = await this.#turns.run(async () => {
      const reading = read();
      await withTimeout(reading, MAX_TURN_MS, () => undefined).catch(() => undefined);
      return { reading };
    });
    return reading;
  }
}
