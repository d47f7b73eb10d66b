import { join } from 'node:path';
import type { Log } from '#core/base';
import { StoredMap } from './stored-map.ts';

/** Remembers which topics the cloud is known to have, and how far the user has read them. */
export class TopicMarks {
  readonly #topics: StoredMap<{ isReported?: boolean; readSeq?: number }>;

  constructor(userRoot: string, log: Pick<Log, 'warn'>) {
    this.#topics = new StoredMap(join(userRoot, 'topic-marks.json'), log);
  }

  load(): Promise<void> {
    return this.#topics.load(({ isReported, readSeq }) => ({
      isReported: isReported === true,
      ...(typeof readSeq === 'number' && { readSeq }),
    }));
  }

  isReported(convId: string): boolean {
    return this.#topics.get(convId)?.isReported ?? false;
  }

  markReported(convId: string): void {
    if (!this.isReported(convId)) this.#topics.set(convId, { ...this.#topics.get(convId), isReported: true });
  }

  getReadSeq(convId: string): number | undefined {
    return this.#topics.get(convId)?.readSeq;
  }

  /** The position only moves forward. */
  setReadSeq(convId: string, readSeq: number): void {
    const mark = this.#topics.get(convId);
    if (readSeq > (mark?.readSeq ?? -Infinity)) this.#topics.set(convId, { ...mark, readSeq });
  }

  clearTopic(convId: string): void {
    this.#topics.delete(convId);
  }

  close(): Promise<void> {
    return this.#topics.close();
  }
}
