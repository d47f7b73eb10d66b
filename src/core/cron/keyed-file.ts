import { readJsonFile, writeFileAtomic } from '#core/base';
import { SerialQueue } from '#shared/lib/async';
import { isFields } from '#shared/lib/fields';

const PIECE_LENGTH = 256 * 1024;

export interface KeyedFileFormat<T> {
  /** Returns undefined for an invalid record. */
  parse(stored: unknown): T | undefined;
  /** The property that holds the records. Omit it to store them at the top level. */
  member?: string;
  /** Returns the records to keep when the file is written. */
  prune?(records: [string, T][]): [string, T][];
}

export interface KeyedFileIo {
  readJsonFile: typeof readJsonFile;
  writeFileAtomic: typeof writeFileAtomic;
}

/** A JSON file of records by id, written only by this process. A change is discarded if its write fails. */
export class KeyedFile<T> {
  readonly #path: string;
  readonly #format: KeyedFileFormat<T>;
  readonly #io: KeyedFileIo;
  readonly #changes = new SerialQueue();
  #records: ReadonlyMap<string, T> | undefined;

  constructor(path: string, format: KeyedFileFormat<T>, io: KeyedFileIo = { readJsonFile, writeFileAtomic }) {
    this.#path = path;
    this.#format = format;
    this.#io = io;
  }

  all(): Promise<ReadonlyMap<string, T>> {
    return this.#changes.run(() => this.#load());
  }

  async get(id: string): Promise<T | undefined> {
    return (await this.all()).get(id);
  }

  /** Skips the write if the edit changed no record. */
  change(edit: (records: Map<string, T>) => void): Promise<void> {
    return this.#changes.run(async () => {
      const before = await this.#load();
      const edited = new Map(before);
      edit(edited);
      if (edited.size === before.size && [...edited].every(([id, record]) => before.get(id) === record)) return;
      const { member, prune } = this.#format;
      const after = new Map(prune ? prune([...edited]) : edited);
      await this.#io.writeFileAtomic(this.#path, serializeRecords(after, member));
      this.#records = after;
    });
  }

  /** Rejects if the file can't be read: treating it as empty would overwrite it on the next change. */
  async #load(): Promise<ReadonlyMap<string, T>> {
    this.#records ??= (await this.#io.readJsonFile(this.#path, (value) => this.#parse(value))) ?? new Map<string, T>();
    return this.#records;
  }

  #parse(value: unknown): Map<string, T> | undefined {
    if (!isFields(value)) return undefined;
    const { member } = this.#format;
    const stored = member && member in value ? value[member] : value;
    if (!isFields(stored)) return undefined;
    return new Map(
      Object.entries(stored).flatMap(([id, each]) => {
        const record = this.#format.parse(each);
        return record === undefined ? [] : [[id, record] as const];
      }),
    );
  }
}

/** Returns one JSON object in pieces: a year of scheduled runs would block the event loop. */
function* serializeRecords(records: ReadonlyMap<string, unknown>, member: string | undefined): Iterable<string> {
  let piece = member ? `{"version":1,${JSON.stringify(member)}:{` : '{';
  let separator = '\n';
  for (const [id, record] of records) {
    piece += `${separator}${JSON.stringify(id)}: ${JSON.stringify(record)}`;
    separator = ',\n';
    if (piece.length < PIECE_LENGTH) continue;
    yield piece;
    piece = '';
  }
  yield `${piece}\n}${member ? '}' : ''}`;
}
