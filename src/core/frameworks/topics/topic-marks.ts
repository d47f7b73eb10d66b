import { join } from 'node:path';
import type { Log } from '#core/base';
import { StoredMap } from './stored-map.ts';

interface TopicMark {
  isReported?: boolean;
  readSeq?: number;
  unsentTitle?: string;
}

/** Remembers which topics the cloud is known to have, how far the user has read them, and titles that it lacks. */
export class TopicMarks {
  readonly #topics: StoredMap<TopicMark>;

  constructor(userRoot: string, log: Pick<Log, 'warn'>) {
    this.#topics = new StoredMap(join(userRoot, 'topic-marks.json'), log);
  }

  load(): Promise<void> {
    return this.#topics.load(({ isReported, readSeq, unsentTitle }) => ({
      isReported: isReported === true,
      ...(typeof readSeq === 'number' && { readSeq }),
      ...(typeof unsentTitle === 'string' && { unsentTitle }),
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

  /** Returns pairs of topic id and title. */
  unsentTitles(): [string, string][] {
    return this.#topics.entries().flatMap(([convId, { unsentTitle }]) => (unsentTitle ? [[convId, unsentTitle]] : []));
  }

  /** Pass undefined once the cloud has the title. */
  setUnsentTitle(convId: string, unsentTitle: string | undefined): void {
    const { unsentTitle: before, ...mark } = this.#topics.get(convId) ?? {};
    if (before !== unsentTitle) this.#topics.set(convId, { ...mark, ...(unsentTitle && { unsentTitle }) });
  }

  clearTopic(convId: string): void {
    this.#topics.delete(convId);
  }

  close(): Promise<void> {
    return this.#topics.close();
  }
}
