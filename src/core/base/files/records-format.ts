import { isFields, textsOf } from '#shared/lib/fields';
import type { StateEdit, StateFormat } from './state-file.ts';

export interface RecordsFormat<T> {
  /** Returns undefined for an invalid record, which is left out. */
  parse(stored: unknown): T | undefined;
  /** The property that holds the records. Omit it to store them at the top level. */
  member?: string;
}

/** The format of a state file with records by id. */
export function recordsFormat<T>({ parse, member }: RecordsFormat<T>): StateFormat<ReadonlyMap<string, T>> {
  return {
    initial: () => new Map(),
    parse(json) {
      if (!isFields(json)) return undefined;
      const stored = member && member in json ? json[member] : json;
      if (!isFields(stored)) return undefined;
      const records = new Map<string, T>();
      for (const [id, each] of Object.entries(stored)) {
        const record = parse(each);
        if (record !== undefined) records.set(id, record);
      }
      return records;
    },
    serialize: (records) => serializeRecords(records, member),
  };
}

/** The format of a state file with a list of texts, such as ids or paths. */
export const TEXTS_FORMAT: StateFormat<readonly string[]> = {
  initial: () => [],
  parse: (json) => (Array.isArray(json) ? textsOf(json) : undefined),
};

/** Makes an edit of a state file from a function that changes a copy of its records in place. */
export function editRecords<T>(edit: (records: Map<string, T>) => void): StateEdit<ReadonlyMap<string, T>> {
  return (records) => {
    const edited = new Map(records);
    edit(edited);
    const isSame = edited.size === records.size && [...edited].every(([id, record]) => records.get(id) === record);
    return isSame ? records : edited;
  };
}

/** Returns one JSON object in pieces: a year of scheduled runs would block the event loop. */
function* serializeRecords(records: ReadonlyMap<string, unknown>, member: string | undefined): Iterable<string> {
  yield member ? `{"version":1,${JSON.stringify(member)}:{` : '{';
  let separator = '\n';
  for (const [id, record] of records) {
    yield `${separator}${JSON.stringify(id)}: ${JSON.stringify(record)}`;
    separator = ',\n';
  }
  yield `\n}${member ? '}' : ''}`;
}
