import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type Log, StateFile, editRecords } from '#core/base';
import type { ChatMessage } from '#shared/chat/chat';
import { findDeletedMessageIds, type LocalTurnDeletions } from '#shared/chat/turn-deletion';
import { itemsOf } from '#shared/lib/fields';
import { originTaskIdFromMobileHitlTaskId as originOf } from '#shared/mirror/ids';
import {
  CHAT_FILE,
  CHAT_FORMAT,
  type MobileChat,
  type MobileConversation,
  type MobileMessage,
  conversationsOf,
  withMessages,
} from './chat-file.ts';

const STREAMING_SAVE_MS = 30_000;
/** The latest messages move to the record once they have this part of its size. */
const LATEST_SHARE = 1 / 200;

/** A message that isn't in the record yet. The answer of a running turn has the turn's id. */
interface LatestMessage extends MobileMessage {
  taskId?: string;
}

const LATEST_FORMAT = {
  initial: (): readonly LatestMessage[] => [],
  parse: (json: unknown) => (Array.isArray(json) ? (itemsOf(json) as unknown as LatestMessage[]) : undefined),
  serialize: (messages: readonly LatestMessage[]) => JSON.stringify(messages),
};

/**
 * A plain record of one user's phone conversations, as they passed the relay. It grows with each of them and is written
 * as a whole, so new messages first go to a small file. Both files are read on first use.
 */
export class MobileChatStore {
  readonly #record: StateFile<MobileChat>;
  readonly #latest: StateFile<readonly LatestMessage[]>;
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
    return conversationsOf(await this.#read()).sort((a, b) => b.updatedAt - a.updatedAt);
  }

  async getMessages(conversationId: string): Promise<readonly MobileMessage[]> {
    return (await this.#read()).get(conversationId) ?? [];
  }

  recordQuery(conversationId: string, rawText: string, syncInteractionId?: string): void {
    const text = rawText.trim();
    if (!conversationId || !text || this.#forgotten.has(conversationId)) return;
    const question = { ...newMessage(conversationId, 'user', text), syncInteractionId };
    this.#latest.note((messages) => [...messages, question]);
    void this.#moveLatest();
  }

  recordResponse(conversationId: string, taskId: string, text: string, append: boolean, final: boolean): void {
    if (!conversationId || !taskId || this.#forgotten.has(conversationId)) return;
    const isOwn = (each: LatestMessage) => each.sessionId === conversationId && each.taskId === taskId;
    const running = this.#latest.state.find(isOwn);
    const whole = append ? (running?.text ?? '') + text : text;
    // A note for each of the thousands of pieces would cost more than sending them.
    if (running && !final && Date.now() - running.createdAt < STREAMING_SAVE_MS) {
      running.text = whole;
      return;
    }
    const answer = { ...newMessage(conversationId, 'assistant', whole), taskId };
    this.#latest.note((messages) => [...messages.filter((each) => !isOwn(each)), answer], STREAMING_SAVE_MS);
    if (final) this.#finish(isOwn);
  }

  /** The frame that ends a turn may have no text, or the id of an answered card. */
  endTurn(taskId: string): void {
    this.#finish((each) => originOf(each.taskId ?? '') === originOf(taskId));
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
    // A running answer may have grown since it was noted.
    if (!this.#latest.state.every(isComplete)) this.#latest.note((messages) => [...messages]);
    await Promise.all([this.#latest.close(), this.#record.close()]);
  }

  async #read(): Promise<MobileChat> {
    const [record, latest] = await Promise.all([this.#record.read(), this.#latest.read()]);
    return withMessages(record, latest.filter(isComplete));
  }

  #finish(isEnded: (message: LatestMessage) => boolean): void {
    const end = (each: LatestMessage) =>
      isEnded(each) ? { ...each, text: each.text.trim(), taskId: undefined } : each;
    this.#latest.note((messages) => (messages.some(isEnded) ? messages.map(end).filter(({ text }) => text) : messages));
    void this.#moveLatest();
  }

  #remove(conversationId: string, isGone: (message: MobileMessage) => boolean): void {
    const isOwn = (message: MobileMessage) => message.sessionId === conversationId && isGone(message);
    this.#latest.note((messages) => (messages.some(isOwn) ? messages.filter((each) => !isOwn(each)) : messages));
    this.#record.note(
      editRecords((chat) => {
        const messages = chat.get(conversationId) ?? [];
        const left = messages.filter((each) => !isGone(each));
        if (left.length === 0) chat.delete(conversationId);
        else if (left.length < messages.length) chat.set(conversationId, left);
      }),
    );
  }

  /** Moves the latest messages to the record if that is due. Never rejects. */
  async #moveLatest(): Promise<void> {
    try {
      await this.#latest.flush();
      const [latestSize, recordSize] = await Promise.all([sizeOf(this.#latest.path), sizeOf(this.#record.path)]);
      const messages = this.#latest.state.filter(isComplete);
      if (messages.length === 0 || latestSize < LATEST_SHARE * recordSize) return;
      this.#record.note((chat) => withMessages(chat, messages));
      await this.#record.flush();
      const moved = new Set(messages.map(({ id }) => id));
      this.#latest.note((latest) => latest.filter(({ id }) => !moved.has(id)));
    } catch {
      // The next message tries again.
    }
  }
}

const isComplete = ({ taskId }: LatestMessage) => !taskId;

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
