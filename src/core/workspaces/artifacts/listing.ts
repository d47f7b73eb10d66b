/*
 * Answers which delivered files exist right now and where a file has gone that is no longer at its
 * old path. Normally the rows come from the index, are checked against the disk, and any change is
 * written back before they become entries. If the index can't be opened or a step on it throws,
 * the same entries are built from the conversations through the reader instead. Listing also
 * starts the scanner, so the index fills up as a side effect of being used. Every check creates
 * its own `FileLocator`, because a locator caches folder contents and would go stale if kept.
 */
import { type Log, isDriveAnswering } from '#core/base';
import type { Conversation, ConversationListing } from '#shared/chat/chat';
import type { ConversationArtifactEntry, ConversationArtifactListing } from '#shared/files/artifacts';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { mapLimited, singleFlight } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { ArtifactIndex, ArtifactIndexDb, ArtifactRow, FoundArtifact } from './index-db.ts';
import { FileLocator, type FileLocatorDeps, type LocalFile, readLocalFile } from './locate.ts';
import { type ArtifactReader, FILE_CONCURRENCY } from './reader.ts';
import { type ArtifactScanner, CONVERSATION_CONCURRENCY } from './scanner.ts';

export interface ArtifactListingDeps extends FileLocatorDeps {
  log: Log;
  index: ArtifactIndex;
  reader: ArtifactReader;
  scanner: ArtifactScanner;
  readConversationListing(): Promise<ConversationListing>;
}

/**
 * Limits the returned entries and also the missing files that are looked for in one listing.
 */
const MAX_ARTIFACT_ENTRIES = 5000;

/** Lists the artifacts that currently exist, from the index or, without one, from the conversations. */
export class ArtifactListing {
  readonly #deps: ArtifactListingDeps;

  constructor(deps: ArtifactListingDeps) {
    this.#deps = deps;
  }

  async list(): Promise<ConversationArtifactListing> {
    const { index, scanner } = this.#deps;
    const db = await index.open();
    if (!db) return this.#listLegacy();
    try {
      // This only sets timers and progress, so the listing doesn't wait for a scan, and `progress`
      // is already current when it is returned below.
      scanner.startIndexing(db);
      // One row above the limit is requested as a probe: 5001 rows prove that there are more than
      // fit, and the extra one is cut off before the files are checked.
      const rows = db.listResolvedArtifacts(MAX_ARTIFACT_ENTRIES + 1);
      // As many, because all files of a drive disappear and return together.
      const missing = db.listMissingArtifacts(MAX_ARTIFACT_ENTRIES);
      const found = await this.#verify(db, rows.slice(0, MAX_ARTIFACT_ENTRIES), missing);
      const entries = this.#toEntries(found);
      // Either count can exceed the limit. With 4900 resolved rows and 200 files that came back,
      // `rows` stays below 5000 but `entries` reaches 5100.
      const truncated = Math.max(rows.length, entries.length) > MAX_ARTIFACT_ENTRIES;
      return { ok: true, entries: entries.slice(0, MAX_ARTIFACT_ENTRIES), truncated, indexing: scanner.progress };
    } catch (error) {
      // Damage makes the index file start rebuilding itself here. This call doesn't wait for that
      // and answers from the conversations.
      index.reportFailure(db, '读产物索引失败，本次回落内存汇总', error);
      return this.#listLegacy();
    }
  }

  /** Returns where the file is now that a conversation has delivered at this path, if that is known. */
  async findMoved(path: string): Promise<string | undefined> {
    const { index, reader, folders } = this.#deps;
    const db = await index.open();
    const locator = new FileLocator(this.#deps);
    // A row matches if the path is where the file was last found or one of the places that its
    // declared path may stand for.
    const wasThere = async ({ conversationId, declaredPath, resolvedPath }: ArtifactRow) => {
      const places = await locator.placesOf(declaredPath, await reader.projectDirOf(conversationId));
      return [resolvedPath!, ...places].some((place) => folders.same(place, path));
    };
    // The query goes by file name alone, so files from other folders turn up too and `wasThere`
    // has to filter them. Rows are checked one by one to stop at the first file that still exists.
    for (const row of db?.listResolvedNamed(fileNameFromPath(path)) ?? []) {
      const [found] = (await wasThere(row)) ? await this.#verify(db!, [row], []) : [];
      if (found) return found.resolvedPath!;
    }
    return undefined;
  }

  /** Updates the rows of moved files and restores those of files that have reappeared. */
  async #verify(db: ArtifactIndexDb, rows: ArtifactRow[], missing: ArtifactRow[]): Promise<ArtifactRow[]> {
    const { reader } = this.#deps;
    const locator = new FileLocator(this.#deps);
    const update = (row: ArtifactRow, file: LocalFile | undefined, projectDir?: string) =>
      this.#update(db, row, file && reader.describe(file, projectDir));

    const verified = await mapLimited(rows, FILE_CONCURRENCY, async (row) => {
      // The row is kept unchanged while its drive is silent. Otherwise unplugging a disk would
      // mark all its files as gone.
      if (!(await isDriveAnswering(row.resolvedPath!))) return row;
      const file = await readLocalFile(row.resolvedPath!);
      // Equal size and time count as unchanged, which spares the project lookup and a write.
      if (file?.size === row.size && file.modifiedAt === row.modifiedAt) return row;
      const projectDir = await reader.projectDirOf(row.conversationId);
      const { conversationId, declaredPath, size, modifiedAt } = row;
      // The size and time from the last check let the locator tell the moved file from another one
      // with the same name.
      const last = { size: size ?? 0, modifiedAt };
      // A file still at its path is used even if its content changed. The search only runs when
      // nothing is there.
      return update(
        row,
        file ?? (await locator.resolveLocalFile(conversationId, declaredPath, projectDir, last)),
        projectDir,
      );
    });
    const returned = await mapLimited(missing, FILE_CONCURRENCY, async (row) => {
      const projectDir = await reader.projectDirOf(row.conversationId);
      // Leaves the row as it is, since a silent drive says nothing about whether the file has
      // returned.
      if (projectDir && !(await isDriveAnswering(projectDir))) return undefined;
      return update(row, await locator.findReturned(row.conversationId, row.declaredPath, projectDir), projectDir);
    });
    return [...verified, ...returned].filter((row) => row !== undefined);
  }

  /** Returns the state on disk even if writing it to the index fails. */
  #update(db: ArtifactIndexDb, row: ArtifactRow, found: FoundArtifact | undefined): ArtifactRow | undefined {
    try {
      // A false result counts as not found, so the next line then clears a path that the row still
      // holds.
      if (found && !db.markResolved(row, found, Date.now())) found = undefined;
      if (!found && row.resolvedPath !== null) db.markUnresolved(row, Date.now());
    } catch (error) {
      this.#deps.index.reportFailure(db, '刷新产物行失败', error);
    }
    return found && { ...row, ...found };
  }

  /** Fallback without an index: reads every conversation. */
  readonly #listLegacy = singleFlight(async (): Promise<ConversationArtifactListing> => {
    const { log, reader, readConversationListing } = this.#deps;
    try {
      const { conversations } = await readConversationListing();
      reader.keepOnly(conversations);
      const pass = await reader.startPass();
      const read = (conversation: Conversation) => reader.readRows(pass, conversation, { useCache: true });
      // Conversations that can't be read yield undefined and are dropped here, so one of them
      // doesn't fail the listing.
      const rows = (await mapLimited(conversations, CONVERSATION_CONCURRENCY, read)).flatMap((found) => found ?? []);
      const entries = this.#toEntries(rows);
      log.info(
        `[conversation-artifacts] 对话产物 ${entries.length} 条（会话 ${conversations.length} 个，` +
          `并发 ${CONVERSATION_CONCURRENCY}/${FILE_CONCURRENCY}）`,
      );
      const truncated = entries.length > MAX_ARTIFACT_ENTRIES;
      return { ok: true, entries: entries.slice(0, MAX_ARTIFACT_ENTRIES), truncated };
    } catch (error) {
      return { ok: false, error: errorMessage(error) || '读取任务列表失败' };
    }
  });

  /** Deduplicates by path and sorts newest first. */
  #toEntries(rows: readonly ArtifactRow[]): ConversationArtifactEntry[] {
    const entries = new Map<string, ConversationArtifactEntry>();
    for (const row of rows) {
      const { resolvedPath, conversationId, messageId, workspaceId } = row;
      const key = resolvedPath === null ? undefined : this.#deps.folders.key(resolvedPath);
      // The first row for a path wins, so the order of the input decides which conversation the
      // file is attributed to.
      if (resolvedPath === null || key === undefined || entries.has(key)) continue;
      entries.set(key, {
        id: `artifact:${conversationId}:${key}`,
        name: row.name,
        path: resolvedPath,
        size: row.size,
        modifiedAt: row.modifiedAt,
        conversationId,
        conversationTitle: row.conversationTitle,
        ...(workspaceId && { workspaceId }),
        workspaceName: row.workspaceName,
        relativePath: row.relativePath,
        origin: row.origin,
        ...(messageId && { messageId }),
      });
    }
    // A missing time becomes an empty string, which compares lower than any other, so those
    // entries end up last.
    const time = ({ modifiedAt }: ConversationArtifactEntry) => modifiedAt ?? '';
    return [...entries.values()].sort((a, b) => (time(a) < time(b) ? 1 : time(a) > time(b) ? -1 : 0));
  }
}
