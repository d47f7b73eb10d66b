import { stat } from 'node:fs/promises';
import { StateFile } from '#core/base';
import { type Fields, itemsOf } from '#shared/lib/fields';

/** Enough for several large folders: a folder that doesn't fit would be downloaded again as a whole. */
const MAX_COPIES = 10_000;
const SAVE_DELAY_MS = 500;

const FORMAT = {
  initial: (): Fields[] => [],
  parse: (json: unknown) => (Array.isArray(json) ? itemsOf(json) : undefined),
  serialize: (copies: Fields[]) => JSON.stringify(copies),
};

/** What the caller knows about the cloud file. */
interface Version {
  size: number | null;
  modifiedAt?: string | null;
}

/** Remembers what was downloaded where, because an equal name and size don't prove that a local file is a cloud file. */
export class LocalCopies {
  readonly #file: StateFile<Fields[]>;

  constructor(file: string) {
    this.#file = new StateFile(file, FORMAT);
  }

  /** Returns the unchanged copy of a cloud file that was asked for at `wanted`. It may have a numbered name. */
  async find(id: string, wanted: string, { size, modifiedAt }: Version): Promise<string | undefined> {
    const copies = await this.#file.open();
    const copy = copies.find((each) => each.id === id && each.wanted === wanted);
    if (typeof copy?.path !== 'string' || (size !== null && size !== copy.size)) return undefined;
    if (modifiedAt && modifiedAt !== copy.modifiedAt) return undefined;
    const file = await stat(copy.path).catch(() => undefined);
    return file && file.size === copy.size && file.mtimeMs === copy.mtimeMs ? copy.path : undefined;
  }

  async add(id: string, wanted: string, path: string, { modifiedAt }: Version): Promise<void> {
    const file = await stat(path).catch(() => undefined);
    if (!file) return;
    const copy = { id, wanted, path, size: file.size, mtimeMs: file.mtimeMs, modifiedAt };
    this.#change((copies) => [copy, ...copies.filter((each) => each.path !== path)].slice(0, MAX_COPIES));
  }

  /** For a cloud file whose content was replaced. */
  forget(id: string): void {
    this.#change((copies) => copies.filter((each) => each.id !== id));
  }

  close(): Promise<void> {
    return this.#file.close();
  }

  /** Delayed, so that the many files of a folder share a write. A lost record only costs another download. */
  #change(change: (copies: Fields[]) => Fields[]): void {
    this.#file.note(change, SAVE_DELAY_MS);
  }
}
