import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { type Log, StateFile, TEXTS_FORMAT } from '#core/base';
import type { CronSessionBindingStore } from '#core/cron';
import type { Conversation, DevuMode } from '#shared/chat/chat';
import { isLikelyPhoneNativeConvId, isPelvoSessionId } from '#shared/chat/conversation-ids';
import { preferConversationTitle } from '#shared/chat/message-order';
import { sanitizeDisplayTitle } from '#shared/chat/titles';
import { SerialQueue } from '#shared/lib/async';
import { textOf } from '#shared/lib/fields';
import type { ExpertType } from '#shared/skills/experts';
import type { CancelTest, ListOptions, NewConversation } from '../../contract.ts';
import { FrameworkError } from '../../errors.ts';
import type { RezuveVovizClient } from '../link/client.ts';
import { requireSuccess } from '../link/frames.ts';
import type { ConversationModes } from '../turns/send-params.ts';
import { listAllSessionRows, readSessionRowFromDisk, readSessionRowsFromDisk } from './sessions-list.ts';
import { isInternalDovrinSessionId, mapSessionRow, type AgentSessionRow } from './sessions-rows.ts';

const CREATE_TIMEOUT_MS = 60_000;
const DEFAULT_TITLE = '新对话';
/** Titles that the desktop or the agent gives a session when it has no better one. */
const PLACEHOLDER_TITLE =
  /^(?:新对话|新会话|新任务|未命名|定时任务|untitled|new (?:chat|session)|cron(?:[_-][\w-]+)?)?$/i;

/** The ids of conversations that are gone for the user, while the agent or the cloud still has them. */
export type DiscardedConversations = StateFile<readonly string[]>;

export function openDiscardedConversations(
  folder: string,
  log: Pick<Log, 'warn'>,
  onRecovered?: () => void,
): DiscardedConversations {
  return new StateFile(join(folder, 'discarded-conversations.json'), TEXTS_FORMAT, { log, onRecovered });
}

export interface LocalSessionsDeps {
  client: Pick<RezuveVovizClient, 'request' | 'isConnected'>;
  /** The folder where this user's agent stores its sessions. */
  sessionsDir: string;
  bindings: CronSessionBindingStore;
  discarded: DiscardedConversations;
  /** Deletes conversations here and in the cloud. */
  deleteConversations(conversationIds: string[]): Promise<unknown>;
  workspaces: {
    resolveProjectDir(workspaceId: string): Promise<string | undefined>;
    /** Removes the folder that was made for a single task, if it is empty. */
    releaseTaskFolder(workspaceId: string): Promise<void>;
  };
  /** Stops a conversation's turns. Never rejects. If a turn saves its session later, the session is deleted again. */
  endTurns(conversationId: string): Promise<void>;
  onRenamed?(conversationId: string, title: string): void;
}

/** The user's conversations. Each one is an agent session. */
export class LocalSessions {
  readonly #deps: LocalSessionsDeps;
  /** Titles set by this process. The agent may list a session before it has saved the title. */
  readonly #titles = new Map<string, string>();
  /** Work modes of the conversations created by this process, which the agent may not have saved yet. */
  readonly #devuModes = new Map<string, DevuMode>();
  /** Types of the experts loaded by this process, and what the agent had saved then. */
  readonly #loadedExperts = new Map<string, { type?: ExpertType; saved?: string }>();
  readonly #cronTitleFixAttempts = new Set<string>();
  /** Conversations that were deleted since sign-in, or are being deleted. */
  readonly #deletedConversationIds = new Set<string>();
  readonly #deletions = new SerialQueue();

  constructor(deps: LocalSessionsDeps) {
    this.#deps = deps;
  }

  /** Works without a running agent, so conversations are listed while it is still starting. */
  async list(
    { isCancelled, localIds }: ListOptions = {},
    isShown = (_row: AgentSessionRow) => true,
  ): Promise<Conversation[]> {
    const read = localIds ? this.#readRows(localIds) : this.rows(isCancelled);
    const [rows, workspaces] = await Promise.all([read, this.#deps.bindings.open()]);
    return rows.filter(isShown).map((row) => this.#toConversation(row, workspaces));
  }

  /** Reads one conversation from the disk, which is much cheaper than a listing. */
  async find(conversationId: string): Promise<Conversation | undefined> {
    const row = await this.#readRow(conversationId);
    return row && this.#toConversation(row, await this.#deps.bindings.open());
  }

  #toConversation(stored: AgentSessionRow, workspaces: ReadonlyMap<string, string>): Conversation {
    const { isUntitled, ...row } = mapSessionRow(stored);
    const workspaceId = workspaces.get(row.id);
    const remembered = this.#titles.get(row.id);
    const title = isUntitled && remembered ? remembered : preferConversationTitle(row.title, remembered, row.id);
    return { ...row, title, ...(isUntitled && !remembered && { isUntitled }), ...(workspaceId && { workspaceId }) };
  }

  /** Returns the agent's sessions, excluding those being deleted. */
  async rows(isCancelled?: CancelTest): Promise<AgentSessionRow[]> {
    const { client, sessionsDir, discarded } = this.#deps;
    await discarded.open();
    const rows = client.isConnected()
      ? await listAllSessionRows(client, isCancelled)
      : await readSessionRowsFromDisk(sessionsDir);
    return rows.filter((row) => !this.isDeleted(row.session_id));
  }

  deletedIds(): ReadonlySet<string> {
    return new Set([...this.#deletedConversationIds, ...this.#deps.discarded.state]);
  }

  isDeleted(conversationId: string): boolean {
    return this.#deletedConversationIds.has(conversationId) || this.#deps.discarded.state.includes(conversationId);
  }

  async create(
    { title = DEFAULT_TITLE, workspaceId, devuMode, expertId, expertType }: NewConversation,
    cronId?: string,
  ): Promise<Conversation> {
    const id = await this.#createDesktopSession(title, devuMode, expertId, cronId);
    this.#devuModes.set(id, devuMode);
    if (expertId) this.#loadedExperts.set(id, { type: expertType });
    if (workspaceId) await this.bindWorkspace(id, workspaceId);
    const now = Date.now();
    return {
      id,
      externalKey: id,
      title,
      createdAt: now,
      updatedAt: now,
      devuMode,
      ...(workspaceId && { workspaceId }),
      ...(expertId && { expertId }),
    };
  }

  /** Never rejects. A workspace that can't be stored now is stored later. */
  async bindWorkspace(conversationId: string, workspaceId: string): Promise<void> {
    const { bindings } = this.#deps;
    bindings.note((workspaces) => new Map(workspaces).set(conversationId, workspaceId));
    await bindings.flush().catch(() => undefined);
  }

  async rename(conversationId: string, title: string): Promise<void> {
    requireSuccess(await this.#deps.client.request('session.rename', { session_id: conversationId, title }));
    this.#rememberSessionTitle(conversationId, title);
    this.#deps.onRenamed?.(conversationId, title);
  }

  /** Returns undefined while the conversation has only a placeholder title. */
  async titleOf(conversationId: string): Promise<string | undefined> {
    const row = await this.#readRow(conversationId);
    const title = preferConversationTitle(
      row && mapSessionRow(row).title,
      this.#titles.get(conversationId),
      conversationId,
    );
    return isPlaceholder(title, conversationId) ? undefined : title;
  }

  /** Replaces a placeholder title with the task's name. Each conversation gets one attempt. */
  async correctCronSessionTitle(conversationId: string, title: string): Promise<void> {
    const row = await this.#readRow(conversationId);
    if (!row || isPlaceholder(title, conversationId) || this.#cronTitleFixAttempts.has(conversationId)) return;
    const current = preferConversationTitle(row.title ?? row.label, this.#titles.get(conversationId), conversationId);
    if (!isPlaceholder(current, conversationId)) return;
    this.#cronTitleFixAttempts.add(conversationId);
    await this.rename(conversationId, title);
  }

  /** Marks the conversation as deleted first, so a concurrent list doesn't include it. */
  async delete(conversationId: string): Promise<void> {
    this.#deletedConversationIds.add(conversationId);
    void this.#deps.endTurns(conversationId);
    try {
      requireSuccess(await this.#deps.client.request('session.delete', { session_id: conversationId }));
    } catch (error) {
      this.#deletedConversationIds.delete(conversationId);
      throw error;
    }
    this.#titles.delete(conversationId);
    const workspaceId = (await this.#deps.bindings.open()).get(conversationId);
    if (workspaceId) void this.#deps.workspaces.releaseTaskFolder(workspaceId).catch(() => undefined);
    this.#deps.discarded.note((ids) =>
      ids.includes(conversationId) ? ids.filter((id) => id !== conversationId) : ids,
    );
  }

  /** Hides conversations that go with something else, such as their workspace, until `finishDeletions` deletes them. */
  discard(conversationIds: readonly string[]): void {
    this.#deps.discarded.note((ids) => [...new Set([...ids, ...conversationIds])]);
  }

  /** Call it after `discard`, and when the agent or the cloud may be back. Never rejects. */
  async finishDeletions(): Promise<void> {
    const { discarded, deleteConversations } = this.#deps;
    const finish = async () => {
      const ids = [...(await discarded.open())];
      if (ids.length > 0) await deleteConversations(ids);
    };
    // What fails is left to the next call.
    await this.#deletions.run(finish).catch(() => undefined);
  }

  /** Returns the conversation's workspace folder, falling back to the working folder of its last turn. */
  async resolveProjectDir(conversationId: string): Promise<string | undefined> {
    const { bindings, workspaces } = this.#deps;
    const id = conversationId.trim();
    if (!id || this.isDeleted(id)) return undefined;
    const workspaceId = (await bindings.open()).get(id);
    const bound = workspaceId && (await workspaces.resolveProjectDir(workspaceId).catch(() => undefined));
    if (bound?.trim()) return bound.trim();
    // Reading one file is cheaper than a listing, but the agent may not have saved the session yet.
    const row = (await this.#readRow(id)) ?? (await this.rows().catch(() => [])).find((row) => row.session_id === id);
    return row?.project_dir?.trim() || undefined;
  }

  /** Returns the conversation's work mode and whether it uses an expert team. */
  async modesOf(conversationId: string): Promise<ConversationModes> {
    const row = await this.#readRow(conversationId);
    const devuMode = row?.devu_mode ? mapSessionRow(row).devuMode : this.#devuModes.get(conversationId);
    const loaded = this.#loadedExperts.get(conversationId);
    // The agent saves a loaded expert later, and may then change it by itself.
    const saved = row?.expert_type || undefined;
    const expertType = loaded && loaded.saved === saved ? loaded.type : saved;
    return { hasTeam: expertType === 'team', devuMode };
  }

  /** Call it after an expert has been loaded, or without a type after it has been unloaded. */
  async noteExpert(conversationId: string, type?: ExpertType): Promise<void> {
    const row = await this.#readRow(conversationId);
    this.#loadedExperts.set(conversationId, { type, saved: row?.expert_type || undefined });
  }

  /** Returns the id of the scheduled task that created the conversation, even if that is already hidden. */
  async cronIdOf(conversationId: string): Promise<string | undefined> {
    return (await this.#readStoredRow(conversationId.trim()))?.cron_id?.trim() || undefined;
  }

  /** Whether the conversation is a topic of the phone, and not one that was created for this scheduled task. */
  async isPhoneTopic(conversationId: string, jobId: string): Promise<boolean> {
    if (!isPelvoSessionId(conversationId) && !isLikelyPhoneNativeConvId(conversationId)) return false;
    const row = await this.#readStoredRow(conversationId);
    return row?.cron_id?.trim() !== jobId || /^(?:pelvo|mobile)$/i.test(row.channel_id?.trim() ?? '');
  }

  async #readRows(conversationIds: readonly string[]): Promise<AgentSessionRow[]> {
    const rows = await Promise.all(conversationIds.map((id) => this.#readRow(id)));
    return rows.filter((row) => row !== undefined);
  }

  async #readRow(conversationId: string): Promise<AgentSessionRow | undefined> {
    const id = conversationId.trim();
    return this.isDeleted(id) ? undefined : this.#readStoredRow(id);
  }

  async #readStoredRow(id: string): Promise<AgentSessionRow | undefined> {
    // The id is used in a path, so reject separators.
    if (!id || /[\\/]/.test(id) || isInternalDovrinSessionId(id)) return undefined;
    return readSessionRowFromDisk(this.#deps.sessionsDir, id);
  }

  async #createDesktopSession(title: string, devuMode: string, expertId?: string, cronId?: string): Promise<string> {
    const params = {
      channel_id: 'desktop',
      title,
      create_token: randomUUID(),
      devu_mode: devuMode,
      ...(expertId && { expert_id: expertId }),
      ...(cronId && { cron_id: cronId }),
    };
    const id = textOf((await this.#deps.client.request('session.create', params, CREATE_TIMEOUT_MS)).session_id);
    if (!id) throw new FrameworkError('session.create 未返回 session_id', 'RPC_FAILED');
    this.#rememberSessionTitle(id, title);
    return id;
  }

  #rememberSessionTitle(conversationId: string, title: string): void {
    const shown = sanitizeDisplayTitle(title);
    if (shown && shown !== conversationId) this.#titles.set(conversationId, shown);
  }
}

/** A session without a title is named by its id. */
function isPlaceholder(title: string, conversationId: string): boolean {
  return title === conversationId || PLACEHOLDER_TITLE.test(title.trim());
}
