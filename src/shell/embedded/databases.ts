// `readDatabases` and `writeDatabases` run in web pages, so each may use only its arguments and its own body.

/** One of a site's IndexedDB databases, in which some sites keep the user's sign-in. */
export interface SiteDatabase {
  name: string;
  version: number;
  stores: {
    name: string;
    options: IDBObjectStoreParameters;
    indexes: { name: string; keyPath: string | string[]; options: IDBIndexParameters }[];
    records: { key: PackedValue; value: PackedValue }[];
  }[];
}

/** A value as JSON: a primitive, or the name of its kind with its content. */
type PackedValue = string | number | boolean | null | { kind: string; content: unknown };

/** Larger databases are caches rather than sign-ins. */
const MAX_RECORDS = 500;
/** In characters, for all databases of a site. Hundreds of megabytes would block or even end the core. */
const MAX_CONTENT = 5_000_000;

/** On a busy computer, even a small database can take a second. */
const MAX_TIME_MS = 1500;

/**
 * The value is a promise of the databases of the page's site, with only the name of each that can't be read in time. It
 * leaves out those that can't be written as JSON.
 */
export const READ_DATABASES = `(${String(readDatabases)})(${MAX_RECORDS}, ${MAX_CONTENT}, ${MAX_TIME_MS})`;

export const writeDatabasesScript = (databases: SiteDatabase[]) =>
  `(${String(writeDatabases)})(${JSON.stringify(databases)})`;

async function readDatabases(
  maxRecords: number,
  maxContent: number,
  maxTime: number,
): Promise<(SiteDatabase | string)[]> {
  let total = 0;
  const resultOf = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error!);
    });

  async function readStore(store: IDBObjectStore) {
    let size = 0;
    function grow(length: number): void {
      size += length;
      if (total + size > maxContent) throw new Error('too large');
    }

    function pack(value: unknown): PackedValue {
      grow(typeof value === 'string' ? value.length : 1);
      if (value === null || ['string', 'boolean'].includes(typeof value) || Number.isFinite(value)) {
        return value as PackedValue;
      }
      if (value === undefined) return { kind: 'undefined', content: null };
      if (value instanceof Date) return { kind: 'date', content: value.getTime() };
      if (Array.isArray(value)) return { kind: 'array', content: value.map(pack) };
      if (Object.getPrototypeOf(value) !== Object.prototype) throw new Error('not JSON');
      return { kind: 'object', content: Object.entries(value).map(([name, member]) => [name, pack(member)]) };
    }

    // One by one, since a request for a whole cache would hold up those for the site's other databases.
    const records: { key: PackedValue; value: PackedValue }[] = [];
    const request = store.openCursor();
    for (let cursor = await resultOf(request); cursor; cursor = await resultOf(request)) {
      if (records.length === maxRecords) throw new Error('too large');
      records.push({ key: pack(cursor.key), value: pack(cursor.value) });
      cursor.continue();
    }
    // Other stores may have been read meanwhile.
    grow(0);
    total += size;
    return {
      name: store.name,
      options: { keyPath: store.keyPath, autoIncrement: store.autoIncrement },
      indexes: [...store.indexNames].map((name) => {
        const { keyPath, unique, multiEntry } = store.index(name);
        return { name, keyPath, options: { unique, multiEntry } };
      }),
      records,
    };
  }

  async function readDatabase(name: string): Promise<SiteDatabase> {
    const database = await resultOf(indexedDB.open(name));
    try {
      const { version, objectStoreNames } = database;
      const reading = database.transaction(objectStoreNames);
      const stores = await Promise.all([...objectStoreNames].map((each) => readStore(reading.objectStore(each))));
      return { name, version, stores };
    } finally {
      database.close();
    }
  }

  const names = (await indexedDB.databases()).map(({ name = '' }) => name);
  const timeout = new Promise((resolve) => setTimeout(resolve, maxTime));
  const found = await Promise.allSettled(
    names.map((name) => Promise.race([readDatabase(name), timeout.then(() => name)])),
  );
  return found.flatMap((each) => (each.status === 'fulfilled' ? [each.value] : []));
}

async function writeDatabases(databases: SiteDatabase[]): Promise<void> {
  function unpack(packed: PackedValue): unknown {
    if (packed === null || typeof packed !== 'object') return packed;
    const { kind, content } = packed;
    if (kind === 'undefined') return undefined;
    if (kind === 'date') return new Date(content as number);
    if (kind === 'array') return (content as PackedValue[]).map(unpack);
    return Object.fromEntries((content as [string, PackedValue][]).map(([name, member]) => [name, unpack(member)]));
  }

  const write = ({ name, version, stores }: SiteDatabase) =>
    new Promise<void>((resolve, reject) => {
      const opening = indexedDB.open(name, version);
      opening.onupgradeneeded = () => {
        for (const { name: storeName, options, indexes, records } of stores) {
          const store = opening.result.createObjectStore(storeName, options);
          for (const index of indexes) store.createIndex(index.name, index.keyPath, index.options);
          for (const { key, value } of records)
            store.put(unpack(value), options.keyPath ? undefined : (unpack(key) as IDBValidKey));
        }
      };
      opening.onsuccess = () => resolve(opening.result.close());
      opening.onerror = () => reject(opening.error!);
    });
  await Promise.allSettled(databases.map(write));
}
