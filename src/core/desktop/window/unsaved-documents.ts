import { join } from 'node:path';
import { type Log, StateFile, TEXTS_FORMAT, type UserArea, type UserScope } from '#core/base';

/**
 * The names of the documents with unsaved changes. They are on disk, so that the next window can say what was lost if this
 * one ended without a question, as in a power failure.
 */
export class UnsavedDocuments implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  #names: StateFile<readonly string[]> | undefined;

  constructor(log: Pick<Log, 'warn'>) {
    this.#log = log;
  }

  async enter({ root }: UserScope): Promise<void> {
    this.#names = new StateFile(join(root, 'unsaved-documents.json'), TEXTS_FORMAT, { log: this.#log });
    await this.#names.open();
  }

  /** The user is asked about the changes before they sign out. */
  async leave(): Promise<void> {
    this.note([]);
    await this.close();
  }

  note(names: readonly string[]): void {
    const file = this.#names;
    // If another program holds the file, what it lists isn't known yet, and must not be replaced by an empty list.
    if (file && file.state.length + names.length > 0) file.note(() => names);
  }

  /** Call it before the window notes its own. Returns those of the last window, unless that was closed in order. */
  takeLost(): string[] {
    const lost = [...(this.#names?.state ?? [])];
    this.note([]);
    return lost;
  }

  async close(): Promise<void> {
    const names = this.#names;
    this.#names = undefined;
    await names?.close();
  }
}
