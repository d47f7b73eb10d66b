import { randomUUID } from 'node:crypto';
import type { Conversation } from '#shared/chat';
import { preferConversationTitle } from '#shared/message-order';
import type { NewConversation } from '../contract.ts';
import { FrameworkError } from '../errors.ts';
import type { RezuveVovizClient } from './client.ts';
import { requireSuccess, textOf } from './frames.ts';
import { listAllSessionRows, readSessionRowFromDisk, readSessionRowsFromDisk } from './sessions-list.ts';
import { isInternalDovrinSessionId, mapSessionRow, sanitizeDisplayTitle } from './sessions-rows.ts';

const CREATE_TIMEOUT_MS = 60_000;
const DEFAULT_TITLE = '新对话';

export interface LocalSessionsDeps {
  client: Pick<RezuveVovizClient, 'request' | 'isConnected'>;
  /** The folder in which the agent of this user keeps its sessions. */
  sessionsDir: string;
  /** Ends what runs in a conversation; an agent still at work would bring a deleted one back. */
  endTurns(conversationId: string): Promise<void>;
}

/** The user's conversations: each is a session of the agent. */
export class LocalSessions {
  readonly #deps: LocalSessionsDeps;
  /** What the conversations were called here: the agent may list one before it has written its title. */
  readonly #titles = new Map<string, string>();
  /** Being deleted or gone. */
  readonly #deleted = new Set<string>();

  constructor(deps: LocalSessionsDeps) {
    this.#deps = deps;
  }

  /** Needs no running agent: the user finds the conversations while it still starts. */
  async list(signal?: AbortSignal): Promise<Conversation[]> {
    const { client, sessionsDir } = this.#deps;
    const rows = client.isConnected()
      ? await listAllSessionRows(client, signal)
      : await readSessionRowsFromDisk(sessionsDir);
    return rows
      .filter((row) => !this.#deleted.has(row.session_id))
      .map(mapSessionRow)
      .map((row) => ({ ...row, title: preferConversationTitle(row.title, this.#titles.get(row.id), row.id) }));
  }

  async create({ title = DEFAULT_TITLE, workspaceId, devuMode }: NewConversation): Promise<Conversation> {
    const id = await this.#createDesktopSession(title, devuMode);
    const now = Date.now();
    return {
      id,
      externalKey: id,
      title,
      createdAt: now,
      updatedAt: now,
      devuMode,
      ...(workspaceId && { workspaceId }),
    };
  }

  async rename(conversationId: string, title: string): Promise<void> {
    requireSuccess(await this.#deps.client.request('session.rename', { session_id: conversationId, title }));
    this.#rememberSessionTitle(conversationId, title);
  }

  /** Marks the conversation before anything else, so that no list that is read meanwhile shows it. */
  async delete(conversationId: string): Promise<void> {
    this.#deleted.add(conversationId);
    await this.#deps.endTurns(conversationId);
    try {
      requireSuccess(await this.#deps.client.request('session.delete', { session_id: conversationId }));
    } catch (error) {
      this.#deleted.delete(conversationId);
      throw error;
    }
    this.#titles.delete(conversationId);
  }

  /** The folder in which the conversation's last turn worked. */
  async resolveProjectDir(conversationId: string): Promise<string | undefined> {
    const id = conversationId.trim();
    // The id becomes part of a path.
    if (!id || /[\\/]/.test(id) || isInternalDovrinSessionId(id) || this.#deleted.has(id)) return undefined;
    return textOf((await readSessionRowFromDisk(this.#deps.sessionsDir, id))?.project_dir);
  }

  async #createDesktopSession(title: string, devuMode: string): Promise<string> {
    const params = { channel_id: 'desktop', title, create_token: randomUUID(), devu_mode: devuMode };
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
