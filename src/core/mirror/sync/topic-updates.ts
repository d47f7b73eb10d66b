import { formatError } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import {
  type ConversationReportSink,
  extractSyncTopicInvokeRsp,
  hasWholeAnswer,
  type RemoteAnswer,
  type ReportCatchUp,
  type SyncInteractionRow,
  type TopicQueries,
} from '#core/reports';
import type { Turn, TurnRegister } from '#core/turns';
import type { Conversation } from '#shared/chat/chat';
import type { PermissionProfile } from '#shared/chat/permission';
import type { TopicSyncPush } from '#shared/chat/topic-sync';
import { isQuestion } from '#shared/chat/turn-deletion';
import { turnIdsOf } from '#shared/chat/turn-identity';
import { KeyedQueue } from '#shared/lib/async';
import { BoundedMap } from '#shared/lib/bounded-map';
import {
  INTERACTION_STATUS,
  isCloudMainTopicConvId,
  isLikelyPhoneNativeConvId,
  isPhoneTopicTitlePlaceholder,
  isSoftDeletedStatus,
  isTopicPermissionMode,
  permissionProfileToTopicPropertyMode,
} from '#shared/mirror/ids';
import type { MobileChatStore } from '../chat/chat-store.ts';
import type { MirrorContext, RemoteConvMatch } from '../conversations/context.ts';
import type { OpenCards } from '../conversations/open-cards.ts';
import type { SyncTopicUpdate } from '../frames/sync-update.ts';
import { findDeletedQuestions } from './deleted-turns.ts';
import { type MissedChange, MissedChanges } from './missed-changes.ts';

/** A topic of another computer sends an update for every piece of an answer, so the pause doubles each time. */
const FIRST_REFRESH_PAUSE_MS = 2000;
const MAX_REFRESH_PAUSE_MS = 5 * 60_000;
const MAX_REMEMBERED = 1000;
/** The cloud may repeat a refused answer until it has the report with the open card. */
const REFUSED_ANSWER_MS = 5000;

export interface TopicUpdatesDeps extends MirrorContext {
  uid: string;
  topics: FrameworkService['topics'];
  cloudStore: ReturnType<FrameworkService['getCloudStore']>;
  tombstones: ReturnType<FrameworkService['getSyncTopicTombstone']>;
  agent: ReturnType<FrameworkService['getDovrinFramework']>;
  reports: Pick<ConversationReportSink, 'latestInteractionId' | 'runIdOf' | 'isFormerTitle' | 'activeReportConvIds'> &
    Pick<TopicQueries, 'queryAllConversations' | 'queryAllTopics'> &
    Pick<ReportCatchUp, 'listWaitingTurns' | 'reportAgain'>;
  cards: Pick<OpenCards, 'applyMobileHitlRemoteRsp'>;
  mobileStore: Pick<MobileChatStore, 'forget' | 'forgetTurns'>;
  /** Whether the mirror is still looking for the topic's session. */
  isBinding(convId: string): boolean;
  deviceId(): Promise<string>;
  allowsMobileConnect(): boolean;
  permissionOf(conversationId: string): PermissionProfile;
  turns: Pick<TurnRegister, 'all'>;
  /** Stops the turns that the phone has started in a topic. */
  stopTurns(convId: string): void;
  /** Stops a turn of the phone as its stop request would, which has got lost. */
  cancelTurn(taskId: string): void;
  /** Gives up the title that the phone's first message has, which the agent may not have taken yet. */
  cancelFirstTitle(conversationId: string): void;
  push(update: TopicSyncPush): void;
}

/** What the window must learn. Undefined if it has nothing to read again. */
type Changes = Omit<TopicSyncPush, 'convId' | 'conversationId'> | undefined;

/** A rename brings only the title. Any other update repeats the one that the cloud has, which may be out of date. */
function isRename({
  interaction,
  read_seq,
  read_interaction_id,
  deleted_interactions,
  permission_mode,
}: SyncTopicUpdate) {
  const others = [interaction, read_seq, read_interaction_id, deleted_interactions, permission_mode];
  return others.every((change) => change === undefined);
}

/** Applies the changes that other devices made to the user's topics. */
export class TopicUpdates {
  readonly #deps: TopicUpdatesDeps;
  readonly #queue = new KeyedQueue();
  /** By the ids of topics that no refresh has found. */
  readonly #refreshes = new BoundedMap<{ pauseMs: number; nextAt: number }>(MAX_REMEMBERED);
  /** Until when each answer is ignored. It stays in its turn, so every later update of that turn repeats it. */
  readonly #seenAnswers = new BoundedMap<number>(MAX_REMEMBERED);

  /** What was changed in the phone's topics before their sessions were known. */
  readonly #early = new BoundedMap<SyncTopicUpdate[]>(MAX_REMEMBERED);

  readonly #missed: MissedChanges;
  #openedId = '';

  constructor(deps: TopicUpdatesDeps) {
    this.#deps = deps;
    this.#missed = new MissedChanges(deps);
  }

  /** The updates of one topic are applied in order. Never rejects. */
  async onSyncTopicUpdate(update: SyncTopicUpdate): Promise<void> {
    if (update.uid?.trim() && update.uid.trim() !== this.#deps.uid) return;
    await this.#queue.run(update.conv_id, () => this.#attempt(update.conv_id, () => this.#apply(update)));
  }

  /** Call it when the session of a phone's topic is known. */
  noteFound(convId: string): void {
    void this.#queue.run(convId, () => this.#attempt(convId, () => this.#applyEarly(convId)));
  }

  /** Returns whether there was anything. */
  async #applyEarly(convId: string): Promise<boolean> {
    const updates = this.#early.get(convId) ?? [];
    this.#early.delete(convId);
    for (const update of updates) await this.#apply(update);
    return updates.length > 0;
  }

  /** Call when the connection is back: cards may have been answered on another device meanwhile. Never rejects. */
  async applyMissedAnswers(): Promise<void> {
    const { reports, topics } = this.#deps;
    const apply = async (convId: string, syncInteractionId: string) => {
      const { items } = await reports.queryAllConversations({ convId, sandboxType: 'local' });
      const turn = items.find((row) => row.sync_interaction_id === syncInteractionId);
      const match = turn && (await topics.findConversationByRemoteConvId(convId));
      if (match?.mode === 'local') await this.#applyAnswers(match.conversation.id, turn!);
    };
    const waiting = reports.listWaitingTurns().map(({ convId, syncInteractionId }) => {
      const step = () => this.#attempt(convId, () => apply(convId, syncInteractionId));
      return this.#queue.run(convId, step);
    });
    await Promise.all(waiting);
  }

  /** Call when the connection is back: the phone may have stopped its turns meanwhile. Never rejects. */
  async applyMissedStops(): Promise<void> {
    const { reports, topics } = this.#deps;
    const ids = this.#phoneTurns().flatMap(({ conversationId }) => conversationId ?? []);
    const convIds = new Set(ids.map((id) => topics.resolveRemoteTopicConvId(id, 'local')));
    const apply = async (convId: string) => {
      const { items } = await reports.queryAllConversations({ convId, sandboxType: 'local' });
      for (const turn of items) this.#applyStop(turn);
    };
    await Promise.all(Array.from(convIds, (convId) => this.#attempt(convId, () => apply(convId))));
  }

  /** Call it at each connection, for what other devices did while this computer was off. Never rejects. */
  async applyMissedChanges(): Promise<void> {
    const changes = await this.#attempt('*', () => this.#missed.readTopics());
    await Promise.all((changes ?? []).map((change) => this.#applyMissed(change)));
    await this.noteOpened(this.#openedId);
  }

  /** Call it when the user opens a conversation. Never rejects. */
  async noteOpened(conversationId: string): Promise<void> {
    this.#openedId = conversationId;
    const change = await this.#attempt(conversationId, () => this.#missed.readDeletedTurns(conversationId));
    if (change) await this.#applyMissed(change);
  }

  #applyMissed({ conversation, update }: MissedChange): Promise<void> {
    const match: RemoteConvMatch = { mode: 'local', conversation };
    return this.#queue.run(update.conv_id, () => this.#attempt(update.conv_id, () => this.#apply(update, match)));
  }

  /** A step that fails doesn't keep the others from being applied. */
  async #attempt<T>(convId: string, step: () => Promise<T>): Promise<T | undefined> {
    const { log, signal } = this.#deps;
    try {
      return signal.aborted ? undefined : await step();
    } catch (error) {
      if (!signal.aborted) log.warn(`[sync-topic-update] 应用失败 conv_id=${convId}: ${formatError(error)}`);
      return undefined;
    }
  }

  /** Finds the conversation if none is given. */
  async #apply(update: SyncTopicUpdate, known?: RemoteConvMatch): Promise<void> {
    const { topics, push, signal } = this.#deps;
    const convId = update.conv_id;
    const isDeletion = isSoftDeletedStatus(update.status);
    const match =
      known ?? (await topics.findConversationByRemoteConvId(convId)) ?? (!isDeletion && (await this.#fetch(convId)));
    if (!match) return this.#keepEarly(update);
    // The newer update counts. The earlier ones may have changed the conversation.
    if (await this.#applyEarly(convId)) return this.#apply(update);

    const steps: (() => Promise<Changes>)[] = isDeletion
      ? [() => this.#delete(match, convId)]
      : [
          // The only step that doesn't wait for the agent, which may be starting.
          async () => this.#setPermission(match, update),
          () => this.#rename(match, update),
          () => (match.mode === 'cloud' ? this.#applyToCloud(match, update) : this.#applyToLocal(match, update)),
          () => this.#deleteTurns(match, update),
          async () => this.#markRead(match, update),
        ];
    let changes: Changes;
    for (const step of steps) {
      const change = await this.#attempt(convId, step);
      if (change) changes = { ...changes, ...change };
    }
    if (changes && !signal.aborted) push({ convId, conversationId: match.conversation.id, ...changes });
  }

  #keepEarly(update: SyncTopicUpdate): void {
    const { conv_id: convId, interaction, status } = update;
    if (!isLikelyPhoneNativeConvId(convId) || interaction) return;
    this.#early.set(convId, [...(this.#early.get(convId) ?? []), update]);
    if (!isSoftDeletedStatus(status)) return;
    this.#deps.stopTurns(convId);
    this.#deps.mobileStore.forget(convId);
  }

  /** An unknown topic may be a new one of the cloud agent. */
  async #fetch(convId: string): Promise<RemoteConvMatch | undefined> {
    const { topics, isBinding } = this.#deps;
    const last = this.#refreshes.get(convId);
    if (isBinding(convId) || (last && performance.now() < last.nextAt)) return undefined;
    const pauseMs = Math.min(last ? last.pauseMs * 2 : FIRST_REFRESH_PAUSE_MS, MAX_REFRESH_PAUSE_MS);
    this.#refreshes.set(convId, { pauseMs, nextAt: performance.now() + pauseMs });
    // The first call may join a query that began before the topic existed.
    for (let attempt = 0; attempt < 2; attempt += 1) {
      await topics.refreshCloudTopicsFromRemote();
      topics.invalidateRemoteConvLookup(convId);
      const match = await topics.findConversationByRemoteConvId(convId);
      if (match) return match;
    }
    return undefined;
  }

  async #delete({ mode, conversation }: RemoteConvMatch, convId: string): Promise<Changes> {
    if (isCloudMainTopicConvId(convId)) return undefined;
    await this.#deps.topics.deleteConversationFromRemoteSync(mode, conversation);
    return { deleted: true };
  }

  #setPermission({ mode, conversation }: RemoteConvMatch, update: SyncTopicUpdate): undefined {
    const { emit, topics, allowsMobileConnect, permissionOf } = this.#deps;
    const { conv_id: convId, permission_mode: profile } = update;
    if (mode === 'cloud' || !isTopicPermissionMode(profile) || !allowsMobileConnect()) return;
    // The cloud has no name for the strictest profile, so an echo of it must not loosen it.
    const isNew = profile !== permissionProfileToTopicPropertyMode(permissionOf(conversation.id));
    if (isNew && !topics.isPermissionEcho(convId, profile)) {
      emit({ type: 'permission-profile', conversationId: conversation.id, permissionProfile: profile });
    }
  }

  async #rename({ mode, conversation }: RemoteConvMatch, update: SyncTopicUpdate): Promise<Changes> {
    const { topics, reports } = this.#deps;
    const { title } = update.topic_summary;
    if (title === conversation.title || isPhoneTopicTitlePlaceholder(title, conversation.id, update.conv_id))
      return undefined;
    if (!isRename(update) && reports.isFormerTitle(conversation.id, title)) return undefined;
    this.#deps.cancelFirstTitle(conversation.id);
    await topics.renameConversationFromRemoteSync(mode, conversation, title);
    return {};
  }

  async #applyToCloud({ conversation }: RemoteConvMatch, { conv_id, interaction }: SyncTopicUpdate): Promise<Changes> {
    const { topics, cloudStore, reports } = this.#deps;
    if (!interaction) return undefined;
    const { seq, sync_interaction_id: syncId } = interaction;
    const knownSeq = Math.max(cloudStore.getLastSeq(conv_id) ?? 0, cloudStore.maxMessageSeq(conversation.id) ?? 0);
    topics.applySyncedInteraction(conv_id, interaction);
    // Turns were added while this computer wasn't listening.
    if (seq !== undefined && knownSeq > 0 && seq > knownSeq + 1) {
      await topics.loadCloudConversationHistory(conversation.id, { full: false }).catch(() => undefined);
    }
    const isUnseen = seq !== undefined && seq > (cloudStore.getReadSeq(conv_id) ?? 0);
    const isOwn = syncId && reports.runIdOf(conversation.id, syncId);
    return isUnseen && !isOwn && hasWholeAnswer(interaction) ? { unread: true } : {};
  }

  async #applyToLocal({ conversation }: RemoteConvMatch, { interaction }: SyncTopicUpdate): Promise<Changes> {
    if (!interaction) return undefined;
    this.#applyStop(interaction);
    await this.#applyAnswers(conversation.id, interaction);
    await this.#showForeignTurn(conversation, interaction);
    return undefined;
  }

  #phoneTurns(): Turn[] {
    return this.#deps.turns.all().filter(({ starter }) => starter === 'phone');
  }

  #applyStop({ sync_interaction_id: syncId, status }: SyncInteractionRow): void {
    if (!syncId || status !== INTERACTION_STATUS.aborted) return;
    const running = this.#phoneTurns().find((turn) => turn.syncId === syncId);
    if (running) this.#deps.cancelTurn(running.id);
  }

  async #applyAnswers(conversationId: string, interaction: SyncInteractionRow): Promise<void> {
    const { reports, deviceId, allowsMobileConnect } = this.#deps;
    for (const answer of extractSyncTopicInvokeRsp(interaction)) {
      const key = JSON.stringify([interaction.sync_interaction_id, answer]);
      const isAllowed = allowsMobileConnect();
      const ignoredUntil = this.#seenAnswers.get(key) ?? 0;
      // One that was refused may be given again.
      if (isAllowed ? ignoredUntil === Infinity : performance.now() < ignoredUntil) continue;
      this.#seenAnswers.set(key, isAllowed ? Infinity : performance.now() + REFUSED_ANSWER_MS);
      if (isAllowed) await this.#applyAnswer(conversationId, answer);
      // The phone gets its card back, and may answer it again once it has access.
      else if (answer.responderDeviceId !== (await deviceId()))
        reports.reportAgain(interaction.sync_interaction_id ?? '');
    }
  }

  async #applyAnswer(conversationId: string, answer: RemoteAnswer): Promise<void> {
    const { agent, cards, deviceId } = this.#deps;
    const localDeviceId = await deviceId();
    if (await agent.applyRemoteInvokeRsp(conversationId, answer, localDeviceId)) return;
    cards.applyMobileHitlRemoteRsp(conversationId, answer, localDeviceId);
  }

  /** A turn that ran on this computer is in the agent's history already, under another id. */
  async #showForeignTurn(conversation: Conversation, interaction: SyncInteractionRow): Promise<void> {
    const { agent, reports, topics } = this.#deps;
    const syncId = interaction.sync_interaction_id;
    // A prompt of the phone is announced before it arrives, so only its end tells that it never did.
    if (!syncId || !hasWholeAnswer(interaction)) return;
    const isOwn = () => reports.runIdOf(conversation.id, syncId) !== undefined;
    if (isOwn()) return;
    const question = interaction.query?.content ?? '';
    const history = await agent.chat.getMessages(conversation.id);
    if (isOwn() || history.some((message) => isQuestion(message, question))) return;
    topics.emitLocalSyncTopicInteraction(conversation, interaction, syncId);
  }

  async #deleteTurns({ mode, conversation }: RemoteConvMatch, update: SyncTopicUpdate): Promise<Changes> {
    const { cloudStore, tombstones, reports, agent, mobileStore, signal } = this.#deps;
    const convId = update.conv_id;
    const deletedInteractionIds = update.deleted_interactions?.map((row) => row.sync_interaction_id);
    if (!deletedInteractionIds) return undefined;
    if (mode === 'cloud') {
      for (const id of deletedInteractionIds) cloudStore.removeSyncedInteraction(convId, id);
      return { deletions: { deletedInteractionIds } };
    }

    const syncedAt = Date.now();
    // The agent's history knows a turn only by its run id.
    const runIds = deletedInteractionIds.flatMap((id) => reports.runIdOf(conversation.id, id) ?? []);
    const questions = await this.#attempt(convId, async () => {
      const cloud = await reports.queryAllConversations({ convId, sandboxType: 'local' });
      const history = await agent.chat.getMessages(conversation.id, 0, { strict: true });
      const earlier = tombstones.deletionsOf(convId)?.deletedInteractionIds ?? [];
      const ranHere = new Set(history.map((message) => turnIdsOf(message).runId));
      const syncIds = new Set([
        ...earlier.filter((id) => !ranHere.has(id)),
        ...deletedInteractionIds,
        ...cloud.deleted.map((row) => row.sync_interaction_id),
      ]);
      return findDeletedQuestions(history, cloud, syncIds.size, syncedAt);
    });
    const deletions = { deletedInteractionIds: [...deletedInteractionIds, ...runIds], ...questions };
    if (!signal.aborted) tombstones.record(convId, deletions);
    void mobileStore.forgetTurns(convId, { ...deletions, remainingQueryTexts: undefined });
    return { deletions };
  }

  #markRead({ mode, conversation }: RemoteConvMatch, update: SyncTopicUpdate): Changes {
    const { topics, cloudStore, reports } = this.#deps;
    const { conv_id, read_seq: seq, read_interaction_id: readId } = update;
    if (seq === undefined && !readId) return undefined;
    if (seq !== undefined) topics.setTopicReadSeq(mode, conv_id, seq);
    const latestSeq = mode === 'cloud' ? cloudStore.maxMessageSeq(conversation.id) : null;
    const latestId = reports.latestInteractionId(conversation.id);
    const hasNewerTurn =
      seq !== undefined && latestSeq !== null ? seq < latestSeq : Boolean(readId && latestId && readId !== latestId);
    return hasNewerTurn ? undefined : { unread: false };
  }
}
