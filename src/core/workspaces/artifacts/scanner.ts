/*
 * Fills the artifact index in the background and keeps it in step with the conversations. Work
 * arrives as IDs in `#dirty` or as a due check of all conversations, and a single `#run` loop
 * handles both, dirty IDs first. Each round prepares the index, picks the conversations to scan,
 * lets the reader build their rows and replaces the stored ones. Conversations are read in
 * parallel, but their rows are written one at a time through `#writes`. The abort signal is tested
 * again after waits, because sign-out can happen during any of them.
 */
import { setImmediate } from 'node:timers/promises';
import type { Log } from '#core/base';
import type { Conversation, ConversationListing } from '#shared/chat/chat';
import { SerialQueue, mapLimited } from '#shared/lib/async';
import type { ArtifactIndex, ArtifactIndexDb } from './index-db.ts';
import type { CloudFiles } from './locate.ts';
import type { ArtifactReader, ReadingPass } from './reader.ts';

export interface ArtifactScannerDeps {
  index: ArtifactIndex;
  reader: ArtifactReader;
  /** Aborted on sign-out. Nothing is written afterwards. */
  signal: AbortSignal;
  readConversationListing(): Promise<ConversationListing>;
  hasActiveRun(): boolean;
  cloudFiles: Pick<CloudFiles, 'waitUntilConversationDataReady'>;
  log: Pick<Log, 'info'>;
}

export interface ArtifactIndexProgress {
  active: boolean;
  scanned: number;
  total: number;
}

export const CONVERSATION_CONCURRENCY = 4;
/**
 * Used while a turn is running. The choice is made when a scan starts and holds until it ends.
 */
const CONVERSATION_CONCURRENCY_BUSY = 1;
const INDEX_START_DELAY_MS = 500;
/** Debounced, so a turn that writes many files is scanned once. */
const DIRTY_DELAY_MS = 3000;
const SWEEP_INTERVAL_MS = 10 * 60_000;
/**
 * A dirty scan reuses a conversation list younger than this instead of reading it again.
 */
const CONVERSATION_SNAPSHOT_MAX_AGE_MS = 60_000;
const MAX_WITHOUT_MESSAGE_ID = 50;

/**
 * Marks in the index itself that the one-time rescan of conversations without artifacts has been
 * done.
 */
const ZERO_SCAN_RESCAN_META = 'zero_artifact_rescan';
/** Add a key to force a one-time rescan of all conversations in every index. */
const INDEX_REBUILD_MIGRATIONS = ['file_rules_1'];

/** Keeps the index up to date by scanning new and changed conversations in the background. */
export class ArtifactScanner {
  readonly #deps: ArtifactScannerDeps;
  readonly #dirty = new Set<string>();
  readonly #writes = new SerialQueue();
  #isCheckDue = false;
  #isRunning = false;
  /**
   * Compared by identity, so an index that was rebuilt after damage is prepared again.
   */
  #prepared: ArtifactIndexDb | undefined;
  #progress: ArtifactIndexProgress = { active: false, scanned: 0, total: 0 };
  /**
   * The zero time makes the first dirty scan read the list.
   */
  #latest: { conversations: Conversation[]; readAt: number } = { conversations: [], readAt: 0 };
  #startTimer: NodeJS.Timeout | undefined;
  #dirtyTimer: NodeJS.Timeout | undefined;
  #sweepTimer: NodeJS.Timeout | undefined;

  constructor(deps: ArtifactScannerDeps) {
    this.#deps = deps;
    // Stops future scans. One already running ends at its own checks of the signal.
    deps.signal.addEventListener('abort', () => {
      for (const timer of [this.#startTimer, this.#dirtyTimer, this.#sweepTimer]) clearTimeout(timer);
    });
  }

  get progress(): ArtifactIndexProgress {
    return this.#progress;
  }

  /** Schedules a scan for changed conversations and starts the periodic sweep. */
  startIndexing(db: ArtifactIndexDb): void {
    if (this.#deps.signal.aborted) return;
    // Picks up the stored counts of an unfinished first build, so progress doesn't fall back to
    // zero after a restart. Missing or unreadable numbers become 0.
    if (!this.#progress.active && db.getMeta('backfill_state') !== 'done') {
      const [scanned, total] = ['backfill_scanned', 'backfill_total'].map((key) => Number(db.getMeta(key)) || 0);
      this.#setProgress(db, { active: true, scanned: scanned!, total: total! });
    }
    // Further listings within the delay don't postpone the scan. Clearing the field lets a later
    // listing schedule the next one.
    this.#startTimer ??= setTimeout(() => {
      this.#startTimer = undefined;
      this.#requestScan();
    }, INDEX_START_DELAY_MS).unref();
    // Created once and kept until sign-out. `unref` keeps the timer from holding the process open.
    this.#sweepTimer ??= setInterval(() => this.#requestScan(), SWEEP_INTERVAL_MS).unref();
  }

  /** Schedules a debounced rescan of one conversation. */
  scheduleDirtyScan(conversationId: string): void {
    if (this.#deps.signal.aborted) return;
    this.#dirty.add(conversationId);
    // Each call restarts the 3 seconds for all waiting IDs, not just for its own.
    clearTimeout(this.#dirtyTimer);
    this.#dirtyTimer = setTimeout(() => void this.#run(), DIRTY_DELAY_MS).unref();
  }

  /** Indexes a file of a running turn without waiting for the history. */
  async storeLiveFile(conversationId: string, path: string): Promise<void> {
    const { index, reader, signal } = this.#deps;
    const db = await index.open();
    if (!db) return;
    try {
      const rows = await reader.buildRows(await reader.startPass(), this.#findConversation(conversationId), [{ path }]);
      // Resolving the file takes time, so sign-out is checked right before writing.
      if (!signal.aborted) for (const row of rows) db.insertRowIfAbsent(row);
    } catch (error) {
      index.reportFailure(db, `直播产物入库失败 conversationId=${conversationId}`, error);
    }
  }

  /** Looks the conversation up in the latest snapshot, or returns a placeholder. */
  #findConversation(id: string): Conversation {
    const known = this.#latest.conversations.find((conversation) => conversation.id === id);
    // The zero `updatedAt` is stored with the scan, so once the index is built, a check that sees
    // the real conversation finds it newer and scans it again with its title.
    return known ?? { id, title: '', createdAt: 0, updatedAt: 0, group: '本地' };
  }

  #requestScan(): void {
    this.#isCheckDue = true;
    void this.#run();
  }

  async #run(): Promise<void> {
    // A request during a run isn't lost: it has left its mark in `#dirty` or `#isCheckDue`, which
    // the loop tests before it ends.
    if (this.#isRunning) return;
    this.#isRunning = true;
    const { index, signal } = this.#deps;
    while (!signal.aborted && (this.#dirty.size > 0 || this.#isCheckDue)) {
      // The set is copied and cleared before the first wait, so an ID that becomes dirty during
      // its own scan stays for the next round.
      const dirtyIds = [...this.#dirty];
      this.#dirty.clear();
      // With dirty IDs present, the flag stays set and the check follows in a later round.
      if (dirtyIds.length === 0) this.#isCheckDue = false;
      const db = await index.open();
      // The work was already taken off above, so an unavailable index ends the loop instead of
      // making it spin.
      if (!db) continue;
      try {
        await this.#prepare(db);
        if (dirtyIds.length > 0) await this.#scanDirty(db, dirtyIds);
        else await this.#scanChanged(db);
      } catch (error) {
        index.reportFailure(db, '索引扫描失败', error);
      }
    }
    this.#isRunning = false;
  }

  async #scanDirty(db: ArtifactIndexDb, ids: string[]): Promise<void> {
    const known = new Set(this.#latest.conversations.map(({ id }) => id));
    const isRecent = Date.now() - this.#latest.readAt < CONVERSATION_SNAPSHOT_MAX_AGE_MS;
    // An ID that the snapshot lacks may belong to a new conversation, so even a recent list is
    // read again.
    if (!isRecent || !ids.every((id) => known.has(id))) await this.#readConversations(db);
    await this.#scan(
      db,
      ids.map((id) => this.#findConversation(id)),
    );
  }

  async #scanChanged(db: ArtifactIndexDb): Promise<void> {
    const conversations = await this.#readConversations(db);
    const { signal, log } = this.#deps;
    if (signal.aborted) return;
    const isFirst = db.getMeta('backfill_state') !== 'done';
    const states = db.scanStates();
    const withoutMessageId = new Set(db.conversationsNeedingMessageId(MAX_WITHOUT_MESSAGE_ID));
    // During the first build, only conversations without a scan state are chosen, which lets an
    // interrupted build continue where it stopped. Later, a conversation scanned at `updatedAt`
    // 100 is chosen again once it reports 120.
    const targets = conversations.filter(({ id, updatedAt }) => {
      const state = states.get(id);
      return !state || (!isFirst && (withoutMessageId.has(id) || updatedAt > state.conversationUpdatedAt));
    });
    if (!isFirst) return this.#scan(db, targets);

    const total = conversations.length;
    // With 200 conversations of which 150 were scanned before, progress starts at 150.
    let scanned = total - targets.length;
    this.#setProgress(db, { active: true, scanned, total });
    await this.#scan(db, targets, () => {
      scanned += 1;
      this.#setProgress(db, { active: true, scanned, total });
    });
    // Returning here leaves the state at 'running', so the next start resumes the build.
    if (signal.aborted) return;
    // Also ends the build if some conversations failed. They still have no scan state, so later
    // checks choose them again.
    this.#setProgress(db, { active: false, scanned: 0, total: 0 });
    if (targets.length > 0) log.info(`[artifact-index] 首次产物索引建立完成：会话 ${targets.length} 个`);
  }

  async #readConversations(db: ArtifactIndexDb): Promise<Conversation[]> {
    const { index, reader, signal, readConversationListing } = this.#deps;
    const { conversations, readEnvironments } = await readConversationListing();
    if (signal.aborted) return [];
    this.#latest = { conversations, readAt: Date.now() };
    // The conversations of a side that couldn't be read are missing from the list, but not deleted.
    if (!readEnvironments.includes('本地') || !readEnvironments.includes('云端')) return conversations;
    reader.keepOnly(conversations);
    try {
      // Failing to remove old rows is reported here and doesn't keep the scan from going on.
      db.pruneConversations(conversations.map(({ id }) => id));
    } catch (error) {
      index.reportFailure(db, '清理已消失会话失败', error);
    }
    return conversations;
  }

  async #scan(db: ArtifactIndexDb, targets: Conversation[], onScanned = () => {}): Promise<void> {
    if (targets.length === 0) return;
    const { index, reader, signal, hasActiveRun } = this.#deps;
    const pass = await reader.startPass();
    const concurrency = hasActiveRun() ? CONVERSATION_CONCURRENCY_BUSY : CONVERSATION_CONCURRENCY;
    await mapLimited(targets, concurrency, async (conversation) => {
      // A failure in one conversation can close a damaged index while others are waiting. Those
      // are skipped and not counted.
      if (signal.aborted || !db.isOpen) return;
      try {
        await this.#scanConversation(db, pass, conversation);
      } catch (error) {
        index.reportFailure(db, `扫描会话失败 conversationId=${conversation.id}`, error);
      }
      if (!signal.aborted && db.isOpen) onScanned();
    });
  }

  /** An unreadable conversation keeps its rows and is retried by a later scan. */
  async #scanConversation(db: ArtifactIndexDb, pass: ReadingPass, conversation: Conversation): Promise<void> {
    const { id, updatedAt } = conversation;
    // The keys of files found earlier keep the reader from searching for them by name.
    const rows = await this.#deps.reader.readRows(pass, conversation, { found: db.foundKeys(id) });
    if (!rows) return;
    await this.#writes.run(async () => {
      // Yield between writes so that a burst of them doesn't block requests from the window.
      await setImmediate();
      if (this.#deps.signal.aborted) return;
      // The time comes from the list, which was read before the messages. A message that arrived
      // in between makes the conversation look newer at the next check.
      db.replaceConversation({ conversationId: id, rows, scannedAt: Date.now(), conversationUpdatedAt: updatedAt });
    });
  }

  /** Forces a rescan of conversations that were indexed with outdated rules or incomplete data. */
  async #prepare(db: ArtifactIndexDb): Promise<void> {
    if (this.#prepared === db) return;
    this.#prepared = db;
    const { log, cloudFiles } = this.#deps;
    const newRules = INDEX_REBUILD_MIGRATIONS.filter((key) => db.getMeta(key) !== 'done');
    const outdated = newRules.length > 0 ? db.resetScanStates() : 0;
    // Marked only after the reset, so an interruption in between repeats the reset rather than
    // skipping it.
    for (const key of newRules) db.setMeta(key, 'done');
    if (outdated > 0) {
      log.info(`[artifact-index] 产物索引口径升级（${newRules.join('、')}）：清理 ${outdated} 个会话水位并重扫一次`);
    }
    const isReady = await cloudFiles.waitUntilConversationDataReady().catch(() => false);
    // If the data isn't ready, nothing is marked as done and the rescan remains open for a later
    // start. The index may also have been closed during the wait.
    if (!isReady || !db.isOpen || db.getMeta(ZERO_SCAN_RESCAN_META) === 'done') return;
    const empty = db.resetZeroArtifactScans();
    db.setMeta(ZERO_SCAN_RESCAN_META, 'done');
    if (empty > 0) {
      log.info(`[artifact-index] 清理「0 产物」水位 ${empty} 个会话并重扫一次（修数据未就绪时的漏扫）`);
    }
  }

  /**
   * The stored state does more than feed the display: until it is 'done', `#scanChanged` treats
   * its work as the first build.
   */
  #setProgress(db: ArtifactIndexDb, progress: ArtifactIndexProgress): void {
    this.#progress = progress;
    db.setMeta('backfill_state', progress.active ? 'running' : 'done');
    db.setMeta('backfill_scanned', String(progress.scanned));
    db.setMeta('backfill_total', String(progress.total));
  }
}
