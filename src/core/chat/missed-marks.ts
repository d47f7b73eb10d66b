import { join } from 'node:path';
import { type Log, type UserArea, type UserScope, formatError, readJsonFile, writeFileAtomic } from '#core/base';
import type { MissedMark } from '#shared/chat/chat';
import { isFields } from '#shared/lib/fields';

type Mark = Omit<MissedMark, 'conversationId'>;

/**
 * What happened to conversations while there was no window, by conversation id. It is stored, because the computer may
 * be switched off before there is one.
 */
export class MissedMarks extends Map<string, Mark> implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  #file: string | undefined;
  #saved = Promise.resolve();

  constructor(log: Pick<Log, 'warn'>) {
    super();
    this.#log = log;
  }

  async enter({ root }: UserScope): Promise<void> {
    super.clear();
    const file = join(root, 'missed-marks.json');
    try {
      const stored = await readJsonFile(file, (value) => (isFields(value) ? value : undefined));
      for (const [id, mark] of Object.entries(stored ?? {})) if (isFields(mark)) super.set(id, mark as unknown as Mark);
    } catch (error) {
      this.#log.warn(`未读标记读取失败: ${formatError(error)}`);
    }
    this.#file = file;
  }

  async leave(): Promise<void> {
    this.#file = undefined;
    super.clear();
    await this.#saved;
  }

  override set(conversationId: string, mark: Mark): this {
    super.set(conversationId, mark);
    this.#save();
    return this;
  }

  override clear(): void {
    super.clear();
    this.#save();
  }

  #save(): void {
    const file = this.#file;
    if (!file) return;
    const text = JSON.stringify(Object.fromEntries(this));
    this.#saved = this.#saved
      .then(() => writeFileAtomic(file, text))
      .catch((error: unknown) => this.#log.warn(`未读标记保存失败: ${formatError(error)}`));
  }
}
