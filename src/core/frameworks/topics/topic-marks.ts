import { join } from 'node:path';
import { type Log, StateFile, editRecords, recordsFormat } from '#core/base';
import { isFields } from '#shared/lib/fields';

interface TopicMark {
  isReported?: boolean;
  readSeq?: number;
  unsentTitle?: string;
}

const FORMAT = recordsFormat({
  parse(stored): TopicMark | undefined {
    if (!isFields(stored)) return undefined;
    const { isReported, readSeq, unsentTitle } = stored;
    return {
      isReported: isReported === true,
      ...(typeof readSeq === 'number' && { readSeq }),
      ...(typeof unsentTitle === 'string' && { unsentTitle }),
    };
  },
});

/** Remembers which topics the cloud is known to have, how far the user has read them, and titles that it lacks. */
export class TopicMarks {
  readonly #file: StateFile<ReadonlyMap<string, TopicMark>>;

  constructor(userRoot: string, log: Pick<Log, 'warn'>) {
    const texts = { readFailure: '话题记录读取失败', writeFailure: '话题记录保存失败' };
    this.#file = new StateFile(join(userRoot, 'topic-marks.json'), FORMAT, { log, ...texts });
  }

  async load(): Promise<void> {
    await this.#file.open();
  }

  isReported(convId: string): boolean {
    return this.#file.state.get(convId)?.isReported ?? false;
  }

  markReported(convId: string): void {
    this.#change(convId, (mark) => (mark.isReported ? mark : { ...mark, isReported: true }));
  }

  getReadSeq(convId: string): number | undefined {
    return this.#file.state.get(convId)?.readSeq;
  }

  /** The position only moves forward. */
  setReadSeq(convId: string, readSeq: number): void {
    this.#change(convId, (mark) => (readSeq > (mark.readSeq ?? -Infinity) ? { ...mark, readSeq } : mark));
  }

  /** Returns pairs of topic id and title. */
  unsentTitles(): [string, string][] {
    return [...this.#file.state].flatMap(([convId, { unsentTitle }]) => (unsentTitle ? [[convId, unsentTitle]] : []));
  }

  /** Pass undefined once the cloud has the title. */
  setUnsentTitle(convId: string, unsentTitle: string | undefined): void {
    this.#change(convId, (mark) => (mark.unsentTitle === unsentTitle ? mark : { ...mark, unsentTitle }));
  }

  clearTopic(convId: string): void {
    this.#file.note(editRecords((topics) => void topics.delete(convId)));
  }

  close(): Promise<void> {
    return this.#file.close();
  }

  #change(convId: string, edit: (mark: TopicMark) => TopicMark): void {
    this.#file.note((topics) => {
      const known = topics.get(convId) ?? {};
      const mark = edit(known);
      return mark === known ? topics : new Map(topics).set(convId, mark);
    });
  }
}
