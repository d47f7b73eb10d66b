import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope, recordsFormat } from '#core/base';
import type { MissedMark } from '#shared/chat/chat';
import { isFields } from '#shared/lib/fields';

type Mark = Omit<MissedMark, 'conversationId'>;

const FORMAT = recordsFormat({ parse: (value) => (isFields(value) ? (value as unknown as Mark) : undefined) });

/** What happened to conversations while there was no window. The computer may be switched off before there is one. */
export class MissedMarks implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  #file: StateFile<ReadonlyMap<string, Mark>> | undefined;

  constructor(log: Pick<Log, 'warn'>) {
    this.#log = log;
  }

  async enter({ root }: UserScope): Promise<void> {
    const texts = { readFailure: '未读标记读取失败', writeFailure: '未读标记保存失败' };
    this.#file = new StateFile(join(root, 'missed-marks.json'), FORMAT, { log: this.#log, ...texts });
    await this.#file.open();
  }

  async leave(): Promise<void> {
    const file = this.#file;
    this.#file = undefined;
    await file?.close();
  }

  /** Adds to what is known of the conversation. */
  add(conversationId: string, mark: Mark): void {
    this.#file?.note((marks) => new Map(marks).set(conversationId, { ...marks.get(conversationId), ...mark }));
  }

  /** Returns the marks and forgets them. */
  take(): MissedMark[] {
    const taken = this.#file?.state;
    if (!taken?.size) return [];
    // Others may turn up if the file couldn't be read until now.
    this.#file?.note((marks) => new Map([...marks].filter(([id]) => !taken.has(id))));
    return [...taken].map(([conversationId, mark]) => ({ conversationId, ...mark }));
  }
}
