import { join } from 'node:path';
import { type Log, StateFile, editRecords, recordsFormat } from '#core/base';

const FORMAT = recordsFormat<unknown>({ parse: (value) => value ?? undefined });

/** One user's drafts and queued messages. Only the window knows their form. */
export class UnsentTexts {
  readonly #file: StateFile<ReadonlyMap<string, unknown>>;

  constructor(root: string, log: Pick<Log, 'warn'>) {
    const texts = { readFailure: '未发送内容读取失败', writeFailure: '未发送内容保存失败' };
    this.#file = new StateFile(join(root, 'unsent-texts.json'), FORMAT, { log, ...texts });
  }

  /** Rejects if the file can't be read now, because the window would replace what it doesn't know. */
  async read(): Promise<Record<string, unknown>> {
    return Object.fromEntries(await this.#file.read());
  }

  /** Rejects if the changes aren't on disk yet. They are tried again as long as the application runs. */
  async keep(changes: Record<string, unknown>): Promise<void> {
    this.#note(changes);
    await this.#file.flush();
  }

  #note(changes: Record<string, unknown>): void {
    this.#file.note(
      editRecords((texts) => {
        for (const [name, value] of Object.entries(changes)) {
          if (value === null) texts.delete(name);
          else texts.set(name, value);
        }
      }),
    );
  }

  /** Call it once the agent has the text of this name. The window that sent it may have closed. */
  noteSent(name: string): void {
    this.#note({ [name]: null });
  }

  /** Whether any of them contains the text. Rejects if the file can't be read. */
  async mention(text: string): Promise<boolean> {
    return JSON.stringify([...(await this.#file.read()).values()]).includes(text);
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}
