import { firstUserTextFromChatMessages } from '#core/frameworks';
import type { Conversation } from '#shared/chat/chat';
import { initialTaskTitle } from '#shared/chat/titles';
import { errorMessage } from '#shared/lib/errors';
import { isPelvoSessionId, isPhoneTopicTitlePlaceholder } from '#shared/mirror/ids';
import type { SignalOf } from '../frames/signals.ts';
import { announceChange, type LocalConversations } from './context.ts';
import { PhoneTitles, type PhoneTitlesDeps } from './titles.ts';

const MATCH_WINDOW_MS = 5000;
const FILES_ONLY_TITLE = '来自手机的文件';

/** The phone's message that a topic's session, title and workspace are derived from. */
export type OpeningMessage = Pick<SignalOf<'user'>, 'convId' | 'text' | 'files' | 'workspacePath'>;

export interface PhoneBinderDeps extends PhoneTitlesDeps {
  local: LocalConversations;
  findLocalConversationById(id: string): Promise<Conversation | undefined>;
  invalidateRemoteConvLookup(remoteConvId: string): void;
  resolveWorkspaceIdByPath(path: string): Promise<string | undefined>;
}

const normalizePhoneUserText = (text: string) => text.normalize('NFC').replace(/\s+/g, '');

/** Finds the session that the gateway has created for a topic of the phone. Neither side knows the other's id. */
export class PhoneBinder {
  readonly #deps: PhoneBinderDeps;
  readonly titles: PhoneTitles;

  constructor(deps: PhoneBinderDeps) {
    this.#deps = deps;
    this.titles = new PhoneTitles(deps);
  }

  /** Returns the topic's session, binding it if it can be told apart now. */
  async findSession(message: OpeningMessage, sinceMs: number): Promise<Conversation | undefined> {
    const { local, sessionMap, signal } = this.#deps;
    const { convId } = message;
    const rows = await local.listConversations().catch(() => undefined);
    if (!rows || signal.aborted) return undefined;

    const boundId = sessionMap.getByPhoneConvId(convId)?.localSessionId;
    const bound = rows.find(({ id }) => id === boundId);
    if (bound) return bound;
    sessionMap.unbindPhone(convId);

    const isFree = ({ id }: Conversation) => (sessionMap.getByLocalSessionId(id)?.phoneConvId ?? convId) === convId;
    const free = rows.filter(isFree);
    const found = free.find(({ id }) => id === convId) ?? (await this.#pickByFirstMessage(free, message, sinceMs));
    // Another topic may have taken the session while its messages were being read.
    if (!found || !isFree(found) || signal.aborted) return undefined;
    sessionMap.bind(convId, found.id);
    return this.ensurePhoneTopicPresentation(found, message);
  }

  /** Replaces a placeholder title, and attaches the workspace that the phone named. */
  async ensurePhoneTopicPresentation(known: Conversation, message: OpeningMessage): Promise<Conversation> {
    const { sessionMap, findLocalConversationById, invalidateRemoteConvLookup, signal } = this.#deps;
    const { convId, text, files, workspacePath } = message;
    const conversation = { ...((await findLocalConversationById(known.id).catch(() => undefined)) ?? known) };
    if (signal.aborted) return conversation;
    const { id } = conversation;
    const ownTitle = conversation.isUntitled ? '' : conversation.title.trim();
    conversation.title = ownTitle || (sessionMap.getByPhoneConvId(convId)?.title ?? '');
    sessionMap.bind(convId, id, conversation.title);

    const wanted = initialTaskTitle(text) || (files?.length ? FILES_ONLY_TITLE : '');
    const needsTitle = wanted && isPhoneTopicTitlePlaceholder(conversation.title, id, convId);
    if (needsTitle && (await this.titles.renamePhoneTopicTitle(convId, id, wanted))) {
      conversation.title = wanted;
      sessionMap.bind(convId, id, wanted);
    }
    if (workspacePath) conversation.workspaceId ??= await this.#bindWorkspace(id, workspacePath);
    invalidateRemoteConvLookup(convId);
    announceChange(this.#deps, id);
    return conversation;
  }

  async #bindWorkspace(sessionId: string, path: string): Promise<string | undefined> {
    const { log, local, resolveWorkspaceIdByPath } = this.#deps;
    try {
      const workspaceId = await resolveWorkspaceIdByPath(path);
      if (workspaceId) await local.bindConversationWorkspace(sessionId, workspaceId);
      return workspaceId;
    } catch (error) {
      log.warn(`[mobileMirror] 绑定工作空间失败 session=${sessionId}: ${errorMessage(error)}`);
      return undefined;
    }
  }

  /** Returns the channel's recent session that began with this message, or undefined if there are several. */
  async #pickByFirstMessage(rows: Conversation[], message: OpeningMessage, sinceMs: number) {
    const matches: Conversation[] = [];
    for (const row of rows) {
      const time = row.updatedAt || row.createdAt;
      const isRecent = !time || (time >= sinceMs - MATCH_WINDOW_MS && time <= Date.now() + MATCH_WINDOW_MS);
      if (!isRecent || !isPelvoSessionId(row.id)) continue;
      if (await this.#beganWith(row, message)) matches.push(row);
    }
    return matches.length === 1 ? matches[0] : undefined;
  }

  async #beganWith({ id, preview = '', title }: Conversation, { text, files = [] }: OpeningMessage): Promise<boolean> {
    const messages = await this.#deps.local.getMessages(id).catch(() => []);
    const expected = normalizePhoneUserText(text);
    if (!expected) {
      // The agent may store the files as blocks or as text. Both contain their names.
      const question = messages.find(({ role }) => role === 'user');
      const stored = normalizePhoneUserText(JSON.stringify(question?.blocks ?? []));
      return files.some(({ name }) => stored.includes(normalizePhoneUserText(name)));
    }
    const texts = [firstUserTextFromChatMessages(messages), preview.trim(), title.trim()];
    const first = texts.find((known, index) => known && (index === 0 || !isPelvoSessionId(known))) ?? '';
    return normalizePhoneUserText(first) === expected;
  }
}
