import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Log } from '#core/base';
import {
  type DeletedInteraction,
  type SyncInteractionRow,
  type TopicRow,
  extractSyncTopicFileBlocks,
  hasMeaningfulSyncTopicInteraction,
  previewFromInteraction,
  streamStateFromBlocks,
  timeOf,
} from '#core/reports';
import type { ChatBlock, ChatMessage, Conversation, FileBlock, ReferenceItem } from '#shared/chat/chat';
import { type RiskRedactionEntry, redactMessageForRisk } from '#shared/chat/risk-redaction';
import { isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { restoreVisibleUserBlocks, restoreVisibleUserText } from '#shared/chat/user-context';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { answerFolder } from '#shared/files/answer-folder';
import { textOf } from '#shared/lib/fields';
import { CLOUD_MAIN_TOPIC_TITLE } from '#shared/mirror/ids';
import type { CloudFileModerationInput } from '../files/moderated-download.ts';
import { CloudFileLocality } from './file-locality.ts';
import { TOPIC_MAPS } from './store-data.ts';
import { StoreFile } from './store-file.ts';
import { belongsTo, interactionKeyOf, keepReturnedTurns, mergeSyncedTurn } from './synced-turns.ts';
import {
  DEFAULT_TITLE,
  externalKeyOf,
  isMainTopic,
  newCloudSessionId,
  pickPreferredExternalKeyConversation,
  randomTail,
  resolveCloudTopicTitle,
  safeName,
  syncedConversationId,
} from './topic-rows.ts';

/** The folder under the user's root that has a subfolder for each conversation's files. */
export const CLOUD_FILES_FOLDER = 'cloud-files';

type RejectEntry = RiskRedactionEntry & { conversationId: string };

export interface CloudStoreDeps {
  logger?: Pick<Log, 'warn'>;
  riskRejectProvider?(): readonly RejectEntry[];
  /** The file could not be read at first, and now the stored conversations are there. */
  onRecovered?(): void;
}

export interface SyncedTopic {
  convId: string;
  title?: string;
  summary?: { title?: string; last_message_summary?: string; last_message_at?: unknown };
}

export interface AppliedInteraction {
  conversationId: string;
  interactionKey: string;
  /** The file and image cards of the answer, as the cloud names them. */
  directiveFileBlocks?: FileBlock[];
}

/**
 * One user's cloud conversations: the turns of this computer merged with the cloud's topics and histories. Operations
 * work on memory and never wait; the file is saved in the background. `convId` is always a remote topic id.
 */
export class CloudStore extends CloudFileLocality {
  readonly #deps: CloudStoreDeps;
  #baseDir: string | undefined;
  /** The sync interaction ids of the questions sent since the store was loaded. */
  readonly #askedHere = new Set<string>();

  readonly #revisions = new Map<string, number>();

  constructor(deps: CloudStoreDeps = {}) {
    super();
    this.#deps = deps;
  }

  /** Saves the current user's data and loads that of another, or of nobody. Never throws. */
  async setBaseDir(root: string | undefined): Promise<void> {
    const closed = this.file.close();
    const file = new StoreFile(root, this.#deps.logger, () => this.#deps.onRecovered?.());
    this.file = file;
    this.#baseDir = root;
    this.#askedHere.clear();
    await closed;
    await file.sync();
  }

  /** False while the file couldn't be read: conversations may then be missing. */
  get isLoaded(): boolean {
    return this.file.isLoaded;
  }

  /** Writes pending changes now. Never throws. */
  flush(): Promise<void> {
    return this.file.sync();
  }

  get(id: string): Conversation | undefined {
    return this.file.data.conversations.get(id);
  }

  list(): Conversation[] {
    return [...this.file.data.conversations.values()];
  }

  getMessages(id: string): ChatMessage[] {
    return [...(this.file.data.messages.get(id) ?? [])];
  }

  /** Changes with the conversation's messages, also when the loaded ones are older than its `updatedAt`. */
  revisionOf(id: string): number {
    return this.#revisions.get(id) ?? 0;
  }

  findByConvId(convId: string): Conversation | undefined {
    const key = convId.trim();
    return key ? this.list().find((row) => externalKeyOf(row) === key) : undefined;
  }

  /** A conversation's turns are sent with its topic id as their session id. */
  findBySessionId(sessionId: string): Conversation | undefined {
    return this.findByConvId(sessionId);
  }

  getLastSeq(convId: string): number | undefined {
    return this.file.data.lastSeqByConvId.get(convId.trim());
  }

  getReadSeq(convId: string): number | undefined {
    return this.file.data.readSeqByConvId.get(convId.trim());
  }

  setLastSeq(convId: string, seq: number): void {
    this.#raise(this.file.data.lastSeqByConvId, convId, seq);
  }

  setReadSeq(convId: string, seq: number): void {
    this.#raise(this.file.data.readSeqByConvId, convId, seq);
  }

  maxMessageSeq(id: string): number | null {
    return maxSeq(this.getMessages(id)) ?? null;
  }

  riskEntryFor(conversationId: string, interactionKey: string): RejectEntry | undefined {
    if (!interactionKey) return undefined;
    return this.#deps
      .riskRejectProvider?.()
      .find(
        (entry) =>
          entry.conversationId === conversationId &&
          (entry.syncInteractionId === interactionKey || entry.taskId === interactionKey),
      );
  }

  filesDir(id: string): string {
    if (!this.#baseDir) throw new Error('请先登录');
    return join(this.#baseDir, CLOUD_FILES_FOLDER, safeName(id));
  }

  /**
   * Returns the folder for a file of an answer. Each answer has its own, so that a document finds the versions that came with
   * it. Earlier versions of the application had one folder for the whole conversation.
   */
  folderFor({ sessionId: id, url, interactionId: runId }: CloudFileModerationInput): string {
    const messages = this.getMessages(id);
    const names = (block: ChatBlock) => block.type === 'file' && [block.url, block.sourceUrl].includes(url);
    const message = messages.find(({ blocks }) => blocks.some(names));
    const turn = message ? turnIdsOf(message) : { runId };
    const first = messages.find((other) => isSameTurn(turnIdsOf(other), turn));
    if (!first) return this.filesDir(id);
    return join(this.filesDir(id), answerFolder(first.createdAt));
  }

  create(title?: string): Conversation {
    const id = `cloud-${Date.now()}-${randomTail(6)}`;
    return this.#add(id, newCloudSessionId(), title?.trim() ? title : DEFAULT_TITLE);
  }

  rename(id: string, title: string): void {
    const row = this.get(id);
    if (!row || (isMainTopic(row) && row.title === CLOUD_MAIN_TOPIC_TITLE)) return;
    this.#put({ ...row, title: isMainTopic(row) ? CLOUD_MAIN_TOPIC_TITLE : title, updatedAt: Date.now() });
  }

  delete(id: string): void {
    const row = this.get(id);
    if (!row || isMainTopic(row)) return;
    this.#remove(row);
    for (const name of TOPIC_MAPS) this.file.data[name].delete(externalKeyOf(row));
    this.file.save();
  }

  /** Called for every piece of an answer, so it leaves the saving to the next change. */
  touch(id: string): void {
    const row = this.get(id);
    if (row) this.file.data.conversations.set(id, { ...row, updatedAt: Date.now() });
  }

  ensureSyncedTopic(topic: SyncedTopic): { conversation: Conversation; created: boolean } {
    const known = this.findByConvId(topic.convId);
    return { conversation: this.#syncTopic(topic, known), created: !known };
  }

  /**
   * Adds and updates the listed topics. If the list is complete, it also removes those that an earlier list had. A new
   * conversation stays, because the cloud lists it only once its first turn has been reported.
   */
  syncCloudTopics(
    topics: readonly TopicRow[],
    { retainExternalKeys = [], complete = true }: { retainExternalKeys?: readonly string[]; complete?: boolean } = {},
  ): void {
    const { listedByConvId, historyLoadedByConvId } = this.file.data;
    if (this.dedupeConversationsByExternalKey()) this.file.save();
    const rows = new Map(this.list().map((row) => [externalKeyOf(row), row]));
    const kept = new Set(retainExternalKeys.map((key) => key.trim()));
    for (const { conv_id, title, last_message_at } of topics) {
      const convId = conv_id.trim();
      if (!convId) continue;
      const known = rows.get(convId);
      const row = this.#syncTopic({ convId, title, summary: { last_message_at } }, known);
      // It was used elsewhere while this computer wasn't listening.
      if (known && row.updatedAt > known.updatedAt) historyLoadedByConvId.delete(convId);
      rows.set(convId, row);
      kept.add(convId);
      if (!listedByConvId.has(convId)) this.#raise(listedByConvId, convId, Date.now());
    }
    if (!complete) return;
    for (const row of this.list()) {
      const key = externalKeyOf(row);
      if (!key || (listedByConvId.has(key) && !kept.has(key))) this.delete(row.id);
    }
  }

  /** Whether the cloud has listed the topic, so that it certainly existed there. */
  wasListed(convId: string): boolean {
    return this.file.data.listedByConvId.has(convId.trim());
  }

  /** Whether the cloud may have turns that the stored messages lack. */
  mayLackTurns(id: string): boolean {
    const convId = this.get(id)?.externalKey?.trim() ?? '';
    return this.wasListed(convId) && !this.file.data.historyLoadedByConvId.has(convId);
  }

  /** Returns whether a conversation was removed. It doesn't save. */
  dedupeConversationsByExternalKey(): boolean {
    const { conversations, messages } = this.file.data;
    const before = conversations.size;
    const countMessages = ({ id }: Conversation) => messages.get(id)?.length ?? 0;
    const winners = new Map<string, Conversation>();
    for (const row of this.list().filter(externalKeyOf)) {
      const rival = winners.get(externalKeyOf(row));
      const winner = rival ? pickPreferredExternalKeyConversation([rival, row], countMessages) : row;
      winners.set(externalKeyOf(row), winner);
      if (rival) this.#remove(winner === row ? rival : row);
    }
    return conversations.size < before;
  }

  /** Merges a queried history, newest row first. Set `replace` only if the rows are the topic's whole history. */
  applyQueryConversations(
    convId: string,
    rows: readonly SyncInteractionRow[],
    deleted: readonly DeletedInteraction[] = [],
    { replace = false, storedIds }: { replace?: boolean; storedIds?: ReadonlySet<string | undefined> } = {},
  ): void {
    const markLoaded = () => this.#raise(this.file.data.historyLoadedByConvId, convId, Date.now());
    if (replace && rows.length === 0 && deleted.length === 0) {
      const known = this.findByConvId(convId);
      if (known && this.getMessages(known.id).length === 0) markLoaded();
      return;
    }
    const { id } = this.ensureSyncedTopic({ convId }).conversation;
    for (const { sync_interaction_id: key } of deleted) this.removeSyncedInteraction(convId, key);
    for (const row of rows.toReversed()) this.#mergeInteraction(id, row, false);
    if (replace) this.#setMessages(id, keepReturnedTurns(this.getMessages(id), rows, storedIds));
    const lastSeq = maxSeq(rows);
    if (lastSeq !== undefined) this.setLastSeq(convId, lastSeq);
    markLoaded();
  }

  /** Merges one pushed interaction. The topic's sequence position stays, because earlier ones may be missing. */
  applySyncedInteraction(
    convId: string,
    row: SyncInteractionRow,
    { topicTitle }: { topicTitle?: string } = {},
  ): AppliedInteraction {
    const { id } = this.ensureSyncedTopic({ convId, title: topicTitle }).conversation;
    const interactionKey = interactionKeyOf(row);
    if (!hasMeaningfulSyncTopicInteraction(row, { topicTitle })) return { conversationId: id, interactionKey };
    const files = this.#mergeInteraction(id, row, true);
    return { conversationId: id, interactionKey, ...(files.length > 0 && { directiveFileBlocks: files }) };
  }

  removeSyncedInteraction(convId: string, interactionKey: string): void {
    const id = this.findByConvId(convId)?.id;
    const key = interactionKey.trim();
    if (!id || !key) return;
    this.#setMessages(
      id,
      this.getMessages(id).filter((message) => !belongsTo(message, key)),
    );
  }

  appendUserMessage(
    conversationId: string,
    text: string,
    files: FileBlock[] = [],
    sync: { syncInteractionId?: string; messageId?: string; seq?: number } = {},
  ): ChatMessage {
    const blocks = [...restoreVisibleUserBlocks([{ type: 'text', text }]), ...files];
    const message = newMessage(conversationId, 'user', blocks, sync.syncInteractionId, sync.messageId);
    if (message.syncInteractionId) this.#askedHere.add(message.syncInteractionId);
    return this.#pushMessage({ ...message, ...(Number.isFinite(sync.seq) && { seq: sync.seq }) });
  }

  appendAssistantMessage(
    conversationId: string,
    text: string,
    files: FileBlock[] = [],
    references: ReferenceItem[] = [],
    leadingBlocks: ChatBlock[] = [],
    syncInteractionId?: string,
    messageId?: string,
  ): ChatMessage {
    const blocks: ChatBlock[] = [...leadingBlocks, ...(text ? [{ type: 'text' as const, text }] : []), ...files];
    const plain = newMessage(conversationId, 'assistant', blocks, syncInteractionId, messageId);
    const message = {
      ...plain,
      syncCompletedAt: plain.createdAt,
      ...(references.length > 0 && { references: [...references] }),
    };
    return this.#pushMessage(message);
  }

  /** Redacts the stored answers that the reject registry names. Returns whether any changed. */
  applyRiskRedaction(conversationId: string, remind: string): boolean {
    const redacted = this.getMessages(conversationId).map((message) => {
      const key = message.role === 'assistant' ? textOf(message.syncInteractionId) : undefined;
      const entry = key && this.riskEntryFor(conversationId, key);
      return entry ? redactMessageForRisk(message, remind || entry.remind) : message;
    });
    return this.#setMessages(conversationId, redacted);
  }

  #syncTopic({ convId: rawConvId, title, summary }: SyncedTopic, known: Conversation | undefined): Conversation {
    const convId = rawConvId.trim();
    const incoming = stripCronScheduleNameSuffix(title?.trim() ?? '');
    const row = known ?? this.#add(syncedConversationId(convId), convId, DEFAULT_TITLE);
    const { workspaceId: _, ...rest } = row;
    const preview = summary?.last_message_summary;
    const next: Conversation = {
      ...rest,
      title: resolveCloudTopicTitle(convId, incoming || row.title),
      group: '云端',
      updatedAt: timeOf(summary?.last_message_at) || row.updatedAt,
      ...(preview && { preview }),
    };
    return isDeepStrictEqual(next, row) ? row : this.#put(next);
  }

  /** Returns the files that the interaction names. */
  #mergeInteraction(conversationId: string, row: SyncInteractionRow, isPushed: boolean): FileBlock[] {
    const key = interactionKeyOf(row);
    const remind = this.riskEntryFor(conversationId, key)?.remind;
    const files = remind === undefined ? extractSyncTopicFileBlocks(row) : [];
    if (!key) return [];
    const messages = mergeSyncedTurn(this.getMessages(conversationId), {
      conversationId,
      key,
      row,
      remind,
      files: this.localizeFileBlocks(files),
      isAskedHere: this.#askedHere.has(key),
      isPushed,
    });
    const last = messages.at(-1);
    // A pushed answer comes in many pieces.
    const saving = { canWait: isPushed };
    if (this.#setMessages(conversationId, messages, saving) && last && belongsTo(last, key)) {
      const query = { content: restoreVisibleUserText(row.query?.content ?? '') };
      const preview = previewFromInteraction({ ...row, query }, streamStateFromBlocks(last.blocks));
      const conversation = this.get(conversationId)!;
      const updatedAt = Math.max(conversation.updatedAt, last.createdAt);
      this.#put({ ...conversation, updatedAt, ...(preview && { preview }) }, saving);
    }
    return files;
  }

  /** The cloud's copy of a turn can arrive before the turn ends here. The message then takes its place. */
  #pushMessage(message: ChatMessage): ChatMessage {
    const { conversationId, role, syncInteractionId: key } = message;
    const list = this.getMessages(conversationId);
    const index = key ? list.findIndex((other) => other.role === role && belongsTo(other, key)) : -1;
    const seq = message.seq ?? list[index]?.seq;
    const stored = { ...message, ...(seq !== undefined && { seq }) };
    this.touch(conversationId);
    this.#setMessages(conversationId, index < 0 ? [...list, stored] : list.with(index, stored));
    return stored;
  }

  /** Returns whether anything changed. */
  #setMessages(id: string, messages: ChatMessage[], saving?: { canWait: boolean }): boolean {
    if (!this.get(id) || isDeepStrictEqual(messages, this.getMessages(id))) return false;
    this.file.data.messages.set(id, messages);
    this.#revisions.set(id, this.revisionOf(id) + 1);
    this.file.save(saving);
    return true;
  }

  #add(id: string, externalKey: string, title: string): Conversation {
    const now = Date.now();
    this.file.data.messages.set(id, []);
    return this.#put({ id, title, group: '云端', createdAt: now, updatedAt: now, externalKey });
  }

  #put(row: Conversation, saving?: { canWait: boolean }): Conversation {
    this.file.data.conversations.set(row.id, row);
    this.file.save(saving);
    return row;
  }

  #remove({ id }: Conversation): void {
    this.file.data.conversations.delete(id);
    this.file.data.messages.delete(id);
  }

  #raise(positions: Map<string, number>, convId: string, value: number): void {
    const key = convId.trim();
    if (!key || !Number.isFinite(value) || (positions.get(key) ?? -Infinity) >= value) return;
    positions.set(key, value);
    this.file.save();
  }
}

function newMessage(
  conversationId: string,
  role: ChatMessage['role'],
  blocks: ChatBlock[],
  rawSyncId: string | undefined,
  messageId: string | undefined,
): ChatMessage {
  const createdAt = Date.now();
  const syncInteractionId = textOf(rawSyncId);
  const id = textOf(messageId) ?? `cloud-msg-${createdAt}-${randomTail(4)}`;
  return { id, conversationId, role, blocks, createdAt, ...(syncInteractionId && { syncInteractionId }) };
}

function maxSeq(rows: readonly { seq?: number }[]): number | undefined {
  const highest = rows.reduce((max, { seq }) => (Number.isFinite(seq) ? Math.max(max, seq!) : max), -Infinity);
  return highest === -Infinity ? undefined : highest;
}
