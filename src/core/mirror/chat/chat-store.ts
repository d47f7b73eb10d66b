import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import type { ChatMessage } from '#shared/chat/chat';
import { findDeletedMessageIds, type LocalTurnDeletions } from '#shared/chat/turn-deletion';
import { fieldsOf, isFields, itemsOf } from '#shared/lib/fields';
import { originTaskIdFromMobileHitlTaskId as originOf } from '#shared/mirror/ids';
import {
  CHAT_FILE,
  CHAT_FORMAT,
  type MobileChat,
  type MobileConversation,
  type MobileMessage,
  withMessages,
  withoutMessages,
} from './chat-file.ts';

const STREAMING_SAVE_MS = 30_000;
/** The latest messages move to the record once they have this part of its size. */
const LATEST_SHARE = 1 / 200;

interface Latest {
  messages: readonly MobileMessage[];
  /** The answers of running turns so far, by conversation and task id. */
  pending: ReadonlyMap<string, MobileMessage>;
}

const LATEST_FORMAT = {
  initial: (): Latest => ({ messages: [], pending: new Map() }),
  parse(json: unknown): Latest | undefined {
    if (!isFields(json)) return undefined;
    const messages = itemsOf(json.messages) as unknown as MobileMessage[];
    const pending = Object.entries(fieldsOf(json.pending)) as [string, MobileMessage][];
    return { messages, pending: new Map(pending) };
  },
  serialize: ({ messages, pending }: Latest) => JSON.stringify({ messages, pending: Object.fromEntries(pending) }),
};

/**
 * A plain record of one user's phone conversations, as they passed the relay. It grows with each of them and is written
 * as a whole, so new messages first go to a small file. Both files are read on first use.
 */
export class MobileChatStore {
  readonly #record: StateFile<MobileChat>;
  readonly #latest: StateFile<Latest>;
  /** The agent may go on answering in a conversation that was just deleted. */
  readonly #forgotten = new Set<string>();

  constructor(baseDir: string, log: Pick<Log, 'warn'>) {
    const options = {
      log,
      readFailure: '[mobileMirror] 手机会话记录读取失败',
      writeFailure: '[mobileMirror] 手机会话记录写入失败',
    };
    this.#record = new StateFile(join(baseDir, CHAT_FILE), CHAT_FORMAT, options);
    this.#latest = new StateFile(join(baseDir, 'mobile-chat-latest.json'), LATEST_FORMAT, options);
  }

  /** Most recently updated first. */
  async list(): Promise<MobileConversation[]> {
    const { conversations } = await this.#read();
    return [...conversations.values()].sort((a, b) => b.updatedAt - a.updatedAt);
  }

  async getMessages(conversationId: string): Promise<readonly MobileMessage[]> {
    return (await this.#read()).messages.get(conversationId) ?? [];
  }

  recordQuery(conversationId: string, rawText: string, syncInteractionId?: string): void {
    const text = rawText.trim();
    if (!conversationId || !text || this.#forgotten.has(conversationId)) return;
    const question = { ...newMessage(conversationId, 'user', text), syncInteractionId };
    this.#latest.note(({ messages, pending }) => ({ messages: [...messages, question], pending }));
    void this.#moveLatest();
  }

  recordResponse(conversationId: string, taskId: string, text: string, append: boolean, final: boolean): void {
    if (!conversationId || !taskId || this.#forgotten.has(conversationId)) return;
    const key = `${conversationId}::${taskId}`;
    const piece = newMessage(conversationId, 'assistant', text);
    this.#latest.note(({ messages, pending }) => {
      const before = append ? (pending.get(key)?.text ?? '') : '';
      return { messages, pending: new Map(pending).set(key, { ...piece, text: before + text }) };
    }, STREAMING_SAVE_MS);
    if (final) this.#finish((each) => each === key);
  }

  /** The frame that ends a turn may have no text, or the id of an answered card. */
  endTurn(taskId: string): void {
    this.#finish((key) => originOf(key.split('::')[1] ?? '') === originOf(taskId));
  }

  /** Call it once the conversation is deleted. */
  forget(conversationId: string): void {
    this.#forgotten.add(conversationId);
    this.#remove(conversationId, () => true);
  }

  /** Call it when single turns of a conversation are deleted. Never rejects. */
  async forgetTurns(conversationId: string, deletions: LocalTurnDeletions): Promise<void> {
    const messages = await this.getMessages(conversationId).catch(() => []);
    const ids = findDeletedMessageIds(messages.map(asChatMessage), deletions);
    if (ids.size > 0) this.#remove(conversationId, ({ id }) => ids.has(id));
  }

  async close(): Promise<void> {
    await Promise.all([this.#latest.close(), this.#record.close()]);
  }

  async #read(): Promise<MobileChat> {
    const [record, { messages, pending }] = await Promise.all([this.#record.read(), this.#latest.read()]);
    const unfinished = [...pending.values()].map((answer) => ({ ...answer, text: '' }));
    return withMessages(record, [...messages, ...unfinished]);
  }

  #finish(isEnded: (key: string) => boolean): void {
    this.#latest.note((latest) => {
      const ended = [...latest.pending].filter(([key]) => isEnded(key));
      if (ended.length === 0) return latest;
      const answers = ended.map(([, answer]) => ({ ...answer, text: answer.text.trim() }));
      const pending = [...latest.pending].filter(([key]) => !isEnded(key));
      return { messages: [...latest.messages, ...answers], pending: new Map(pending) };
    });
    void this.#moveLatest();
  }

  #remove(conversationId: string, isGone: (message: MobileMessage) => boolean): void {
    const isKept = (message: MobileMessage) => message.sessionId !== conversationId || !isGone(message);
    this.#latest.note((latest) => {
      const messages = latest.messages.filter(isKept);
      const pending = new Map([...latest.pending].filter(([, answer]) => isKept(answer)));
      const isSame = messages.length === latest.messages.length && pending.size === latest.pending.size;
      return isSame ? latest : { messages, pending };
    });
    this.#record.note((chat) => withoutMessages(chat, conversationId, isGone));
  }

  /** Moves the latest messages to the record if that is due. Never rejects. */
  async #moveLatest(): Promise<void> {
    try {
      await this.#latest.flush();
      const [latestSize, recordSize] = await Promise.all([sizeOf(this.#latest.path), sizeOf(this.#record.path)]);
      const { messages } = this.#latest.state;
      if (messages.length === 0 || latestSize < LATEST_SHARE * recordSize) return;
      this.#record.note((chat) => withMessages(chat, messages));
      await this.#record.flush();
      const moved = new Set(messages.map(({ id }) => id));
      this.#latest.note(({ pending, ...latest }) => ({
        messages: latest.messages.filter(({ id }) => !moved.has(id)),
        pending,
      }));
    } catch {
      // The next message tries again.
    }
  }
}

function newMessage(sessionId: string, role: MobileMessage['role'], text: string): MobileMessage {
  const createdAt = Date.now();
  const id = `mobile-${createdAt}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
  return { id, sessionId, role, text, createdAt };
}

function asChatMessage({ text, ...message }: MobileMessage): ChatMessage {
  return { ...message, conversationId: message.sessionId, blocks: [{ type: 'text', text }] };
}

async function sizeOf(path: string): Promise<number> {
  const found = await stat(path).catch(() => undefined);
  return found?.size ?? 0;
}
