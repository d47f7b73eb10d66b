/*
 * Keeps in SQLite which files each conversation references, where they were found, and which state
 * of the conversation was last scanned. A row with a resolved path owns that file, and methods
 * that store a path first check that no other row has it. A reference dropped for this reason
 * still counts in the scan state, which later shows who could take the file over. Rows of missing
 * files keep their last known details, so that a moved file can be recognized. The statements are
 * prepared once, when the index is constructed, and shared by all methods.
 */
import { type CacheDatabase, type CacheFormat, type Database, measureSync } from '#core/base';

/** A file referenced by a conversation, and its resolved location. */
export interface ArtifactRow {
  conversationId: string;
  /**
   * Identifies the row together with conversationId, so a conversation has one row per key.
   */
  declaredKey: string;
  declaredPath: string;
  /** Null while the turn that created the file is still running. */
  messageId: string | null;
  conversationTitle: string;
  workspaceId: string | null;
  workspaceName: string;
  origin: 'local' | 'cloud';
  /**
   * Null while the file is missing. Any other value makes this row the owner of the path.
   */
  resolvedPath: string | null;
  relativePath: string;
  name: string;
  /**
   * Null until the file is first found. It outlives the file's disappearance, which is why
   * foundKeys tests it.
   */
  size: number | null;
  /**
   * Sorted as text by the listings, so it needs a format whose text order is also its time order,
   * such as ISO 8601 in UTC.
   */
  modifiedAt: string | null;
  /** "remote-pending": in the cloud, with no local copy. */
  status: 'resolved' | 'unresolved' | 'remote-pending';
  verifiedAt: number;
}

export type ArtifactKey = Pick<ArtifactRow, 'conversationId' | 'declaredKey'>;
/**
 * Has no status, because markResolved sets that itself.
 */
export type FoundArtifact = Pick<ArtifactRow, 'resolvedPath' | 'relativePath' | 'name' | 'size' | 'modifiedAt'>;

/**
 * A conversation without such a record is due for a scan; the reset methods work by deleting
 * records.
 */
export interface ConversationScanState {
  conversationId: string;
  scannedAt: number;
  /** The conversation's `updatedAt` at the time of the scan. */
  conversationUpdatedAt: number;
  /** Includes files owned by another conversation. */
  artifactCount: number;
}

/**
 * The two key columns must stay first, because prepare skips them by position. The type demands an
 * entry for each field of ArtifactRow, but a new column also has to be added to SCHEMA by hand.
 */
const COLUMNS: Record<keyof ArtifactRow, string> = {
  conversationId: 'conversation_id',
  declaredKey: 'declared_key',
  declaredPath: 'declared_path',
  messageId: 'message_id',
  conversationTitle: 'conversation_title',
  workspaceId: 'workspace_id',
  workspaceName: 'workspace_name',
  origin: 'origin',
  resolvedPath: 'resolved_path',
  relativePath: 'relative_path',
  name: 'name',
  size: 'size',
  modifiedAt: 'modified_at',
  status: 'status',
  verifiedAt: 'verified_at',
};
/**
 * Object.keys and Object.values use the same order, so the column names and the parameters in
 * INSERT line up.
 */
const FIELDS = Object.keys(COLUMNS) as (keyof ArtifactRow)[];
/**
 * An upsert that has no path leaves these columns alone if the stored row has one.
 */
const LOCATION: (keyof ArtifactRow)[] = ['resolvedPath', 'relativePath', 'name', 'size', 'modifiedAt', 'status'];
/**
 * The aliases turn column names back into field names, so a result row already has the shape of
 * ArtifactRow.
 */
const SELECT = `SELECT ${FIELDS.map((field) => `${COLUMNS[field]} AS ${field}`).join(', ')} FROM artifact_rows`;
/**
 * Ends in DO, so that each statement can add its own conflict action: NOTHING or UPDATE SET.
 */
const INSERT = `INSERT INTO artifact_rows (${Object.values(COLUMNS).join(', ')})
  VALUES (${FIELDS.map((field) => `@${field}`).join(', ')}) ON CONFLICT (conversation_id, declared_key) DO`;
const BY_KEY = 'WHERE conversation_id = @conversationId AND declared_key = @declaredKey';

/**
 * The index on resolved_path is not unique: that a file has only one row is ensured by
 * #isOwnedByAnother, not by the database. The partial indexes serve only queries that repeat their
 * WHERE condition.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS artifact_rows (
    conversation_id TEXT NOT NULL,
    declared_key TEXT NOT NULL,
    declared_path TEXT NOT NULL,
    message_id TEXT,
    conversation_title TEXT NOT NULL,
    workspace_id TEXT,
    workspace_name TEXT NOT NULL,
    origin TEXT NOT NULL,
    resolved_path TEXT,
    relative_path TEXT NOT NULL,
    name TEXT NOT NULL,
    size INTEGER,
    modified_at TEXT,
    status TEXT NOT NULL,
    verified_at INTEGER NOT NULL,
    PRIMARY KEY (conversation_id, declared_key)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS artifact_by_path ON artifact_rows (resolved_path) WHERE resolved_path IS NOT NULL;
  CREATE INDEX IF NOT EXISTS artifact_by_time ON artifact_rows (modified_at) WHERE resolved_path IS NOT NULL;
  CREATE INDEX IF NOT EXISTS artifact_missing ON artifact_rows (verified_at) WHERE resolved_path IS NULL;
  CREATE INDEX IF NOT EXISTS artifact_live ON artifact_rows (conversation_id) WHERE message_id IS NULL;
  CREATE TABLE IF NOT EXISTS conversation_scan_state (
    conversation_id TEXT PRIMARY KEY,
    scanned_at INTEGER NOT NULL,
    conversation_updated_at INTEGER NOT NULL,
    artifact_count INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL) STRICT;
`;

/** Index of the files produced by all conversations, so histories aren't reread. Each file has only one row. */
export class ArtifactIndexDb {
  readonly #db: Database;
  readonly #statements: ReturnType<typeof prepare>;

  constructor(db: Database) {
    this.#db = db;
    // Compiling the statements requires the tables, so SCHEMA must have been applied to `db`
    // before.
    this.#statements = prepare(db);
  }

  get isOpen(): boolean {
    return this.#db.isOpen;
  }

  /** Replaces a conversation's rows in one transaction. */
  replaceConversation(scan: Omit<ConversationScanState, 'artifactCount'> & { rows: ArtifactRow[] }): void {
    const { rows, ...state } = scan;
    const { keysOf, remove, upsert, putScanState } = this.#statements;
    const replace = () => {
      const kept = new Set(rows.map((row) => row.declaredKey));
      // Deletes only keys that are no longer declared. Clearing all rows first would lose the
      // locations that the upsert preserves for moved files. Doing it before the loop below also
      // frees the paths of dropped keys for new ones.
      for (const declaredKey of keysOf(state.conversationId)) {
        if (!kept.has(declaredKey)) remove.run({ conversationId: state.conversationId, declaredKey });
      }
      // Earlier rows win: if two keys resolve to the same path, the first is stored and the second
      // then finds it owned and is removed.
      for (const row of rows) {
        if (this.#isOwnedByAnother(row, row.resolvedPath)) remove.run(row);
        else upsert.run(row);
      }
      // Counts the rows that were just refused as well. With two references, one of them owned
      // elsewhere, this stores 2 beside a single row, and resetSharedScans looks for that
      // difference. Being in the same transaction, the scan is never recorded without its rows.
      putScanState.run({ ...state, artifactCount: rows.length });
    };
    measureSync('sqlite.tx', `artifact:${state.conversationId}`, () => this.#db.transaction(replace));
  }

  insertRowIfAbsent(row: ArtifactRow): void {
    // Does nothing if the key already has a row, so a row written by a scan keeps its message id.
    measureSync('sqlite.write', 'artifact:insert-absent', () => {
      if (!this.#isOwnedByAnother(row, row.resolvedPath)) this.#statements.insert.run(row);
    });
  }

  /** Returns false and changes nothing if another row owns the file. */
  markResolved(key: ArtifactKey, found: FoundArtifact, verifiedAt: number): boolean {
    // A row may confirm or change its own path; only a different key blocks it.
    if (this.#isOwnedByAnother(key, found.resolvedPath)) return false;
    const { conversationId, declaredKey } = key;
    measureSync('sqlite.write', 'artifact:mark-verified', () =>
      this.#statements.markResolved.run({ ...found, conversationId, declaredKey, verifiedAt }),
    );
    return true;
  }

  /** Marks the file as missing, which frees its path for another row. */
  markUnresolved({ conversationId, declaredKey }: ArtifactKey, verifiedAt: number): void {
    // Clears only the path and sets the status by origin. Name, size and modification time stay,
    // as they are needed to recognize the file elsewhere.
    measureSync('sqlite.write', 'artifact:mark-unresolved', () =>
      this.#statements.markUnresolved.run({ conversationId, declaredKey, verifiedAt }),
    );
  }

  /** Deletes all conversations except those in `keep`. */
  pruneConversations(keep: Iterable<string>): void {
    // An empty `keep` deletes everything, so callers must pass a list they know to be complete.
    const kept = new Set(keep);
    const { conversationIds, removeRowsOf, removeScanState, resetSharedScans } = this.#statements;
    // The ids come from both tables, since a conversation without files has only a scan record,
    // and a row inserted during a running turn may have no scan record yet.
    const vanished = conversationIds().filter((id) => !kept.has(id));
    if (vanished.length === 0) return;
    const prune = () => {
      for (const id of vanished) {
        removeRowsOf.run(id);
        removeScanState.run(id);
      }
      // Rescan conversations that referenced the same files, so they can take them over.
      resetSharedScans.run();
    };
    measureSync('sqlite.write', 'artifact:prune', () => this.#db.transaction(prune));
  }

  /** Returns the declared keys of the conversation's files that have been found at some time. */
  foundKeys(conversationId: string): Set<string> {
    // Includes files that are missing now, because their size is kept.
    return new Set(this.#statements.foundKeys(conversationId));
  }

  scanStates(): Map<string, ConversationScanState> {
    // Conversations that were never scanned, or were reset since, are absent from the map.
    const states = measureSync('sqlite.read', 'artifact:scanStates', () => this.#statements.scanStates.all());
    return new Map(states.map((state) => [state.conversationId, state]));
  }

  conversationsNeedingMessageId(limit: number): string[] {
    return measureSync('sqlite.read', 'artifact:needing-message-id', () => this.#statements.needingMessageId(limit));
  }

  /** Newest first. */
  listResolvedArtifacts(limit: number): ArtifactRow[] {
    return this.#statements.listResolved.all(limit);
  }

  /**
   * Ignores case for ASCII letters only, as NOCASE does: "Report.md" matches "report.MD", but
   * "É.md" doesn't match "é.md".
   */
  listResolvedNamed(name: string): ArtifactRow[] {
    return this.#statements.listNamed.all(name);
  }

  /** Returns missing files, newest first. */
  listMissingArtifacts(limit: number): ArtifactRow[] {
    // SQLite sorts nulls last in descending order, so files that were never found are the first to
    // be cut off by the limit.
    return this.#statements.listMissing.all(limit);
  }

  getMeta(key: string): string | undefined {
    return this.#statements.getMeta(key)[0];
  }

  setMeta(key: string, value: string): void {
    this.#statements.setMeta.run(key, value);
  }

  /** Marks all conversations for a rescan and returns their count. */
  resetScanStates(): number {
    // The artifact rows stay, so files remain listed until the new scans replace them.
    return this.#statements.resetScans.run().changes;
  }

  /** Marks conversations without artifacts for a rescan and returns their count. */
  resetZeroArtifactScans(): number {
    return this.#statements.resetEmptyScans.run().changes;
  }

  close(): Promise<void> {
    return this.#db.close();
  }

  /**
   * A null path has no owner, so any number of missing files can coexist. If "one" holds /p/a.md
   * under the key a.md, the result is true for "two" with that path and false for "one" with the
   * same key.
   */
  #isOwnedByAnother({ conversationId, declaredKey }: ArtifactKey, path: string | null): boolean {
    const owner = path === null ? undefined : this.#statements.ownerOf.get(path);
    return owner !== undefined && (owner.conversationId !== conversationId || owner.declaredKey !== declaredKey);
  }
}

/**
 * Tells the cache how to create and open this index. The tests expect a file with a higher version
 * to be set aside and rebuilt.
 */
export const ARTIFACT_INDEX: CacheFormat<ArtifactIndexDb> = {
  schema: SCHEMA,
  version: 1,
  tables: (db) => new ArtifactIndexDb(db),
  tag: 'artifact-index',
  busyTimeoutMs: 3000,
  name: '产物索引',
};

export type ArtifactIndex = CacheDatabase<ArtifactIndexDb>;

function prepare(db: Database) {
  // Skips conversationId and declaredKey, which are the conflict target and so already equal.
  const updates = FIELDS.slice(2).map((field) => {
    const column = COLUMNS[field];
    // A file that isn't at its path may have been moved, and the next listing looks for it by what is known of it.
    const isKept = LOCATION.includes(field) && 'excluded.resolved_path IS NULL AND resolved_path IS NOT NULL';
    // For size this gives "size = iif(excluded.resolved_path IS NULL AND resolved_path IS NOT
    // NULL, size, excluded.size)". Unqualified columns are the stored values, and SQLite evaluates
    // all right-hand sides before assigning, so the order of the updates doesn't matter. Fields
    // outside LOCATION, such as the title, always take the new value.
    return `${column} = ${isKept ? `iif(${isKept}, ${column}, excluded.${column})` : `excluded.${column}`}`;
  });
  // putScanState and setMeta name no columns, so their values must follow the column order in
  // SCHEMA.
  return {
    upsert: db.prepare<ArtifactRow>(`${INSERT} UPDATE SET ${updates.join(', ')}`),
    insert: db.prepare<ArtifactRow>(`${INSERT} NOTHING`),
    remove: db.prepare<ArtifactKey>(`DELETE FROM artifact_rows ${BY_KEY}`),
    removeRowsOf: db.prepare<string>('DELETE FROM artifact_rows WHERE conversation_id = ?'),
    ownerOf: db.prepare<string, ArtifactKey>(
      'SELECT conversation_id AS conversationId, declared_key AS declaredKey FROM artifact_rows WHERE resolved_path = ?',
    ),
    keysOf: db.prepareTexts<string>('SELECT declared_key FROM artifact_rows WHERE conversation_id = ?'),
    foundKeys: db.prepareTexts<string>(
      'SELECT declared_key FROM artifact_rows WHERE conversation_id = ? AND size IS NOT NULL',
    ),
    markResolved: db.prepare<
      FoundArtifact & ArtifactKey & { verifiedAt: number }
    >(`UPDATE artifact_rows SET resolved_path = @resolvedPath, relative_path = @relativePath, name = @name, size = @size,
        modified_at = @modifiedAt, status = 'resolved', verified_at = @verifiedAt ${BY_KEY}`),
    markUnresolved: db.prepare<
      ArtifactKey & { verifiedAt: number }
    >(`UPDATE artifact_rows SET resolved_path = NULL, verified_at = @verifiedAt,
        status = CASE origin WHEN 'cloud' THEN 'remote-pending' ELSE 'unresolved' END ${BY_KEY}`),
    listResolved: db.prepare<number, ArtifactRow>(
      `${SELECT} WHERE resolved_path IS NOT NULL ORDER BY modified_at DESC LIMIT ?`,
    ),
    listNamed: db.prepare<string, ArtifactRow>(`${SELECT} WHERE name = ? COLLATE NOCASE AND resolved_path IS NOT NULL`),
    listMissing: db.prepare<number, ArtifactRow>(
      `${SELECT} WHERE resolved_path IS NULL ORDER BY modified_at DESC LIMIT ?`,
    ),
    needingMessageId: db.prepareTexts<number>(
      'SELECT DISTINCT conversation_id FROM artifact_rows WHERE message_id IS NULL LIMIT ?',
    ),
    conversationIds: db.prepareTexts(
      'SELECT conversation_id FROM conversation_scan_state UNION SELECT conversation_id FROM artifact_rows',
    ),
    scanStates: db.prepare<
      [],
      ConversationScanState
    >(`SELECT conversation_id AS conversationId, scanned_at AS scannedAt,
        conversation_updated_at AS conversationUpdatedAt, artifact_count AS artifactCount FROM conversation_scan_state`),
    putScanState: db.prepare<ConversationScanState>(`INSERT OR REPLACE INTO conversation_scan_state
        VALUES (@conversationId, @scannedAt, @conversationUpdatedAt, @artifactCount)`),
    removeScanState: db.prepare<string>('DELETE FROM conversation_scan_state WHERE conversation_id = ?'),
    resetScans: db.prepare('DELETE FROM conversation_scan_state'),
    resetEmptyScans: db.prepare('DELETE FROM conversation_scan_state WHERE artifact_count = 0'),
    resetSharedScans: db.prepare(`DELETE FROM conversation_scan_state WHERE artifact_count > (
        SELECT count(*) FROM artifact_rows WHERE artifact_rows.conversation_id = conversation_scan_state.conversation_id)`),
    getMeta: db.prepareTexts<string>('SELECT value FROM meta WHERE key = ?'),
    setMeta: db.prepare<[string, string]>('INSERT OR REPLACE INTO meta VALUES (?, ?)'),
  };
}
