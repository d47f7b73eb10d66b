import { join } from 'node:path';
import type { Log } from '#core/base';
import { type Fields, fieldsOf, firstText, itemsOf } from '#shared/lib/fields';
import { SavedFile } from './saved-file.ts';

const TITLE_LENGTH = 40;
/** Each save writes the whole file, which grows with every conversation. */
const STREAMING_SAVE_MS = 5000;

interface MobileConversation {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
}

interface MobileMessage {
  id: string;
  sessionId: string;
  role: 'user' | 'assistant';
  text: string;
  createdAt: number;
}

/** A plain record of one user's phone conversations, as they passed the relay. */
export class MobileChatStore {
  readonly #file: SavedFile;
  #conversations: MobileConversation[] = [];
  readonly #messages = new Map<string, MobileMessage[]>();
  /** The answers of running turns. */
  readonly #pending = new Map<string, string>();
  /** The frames that end a turn, by task id, until the cloud has read them. */
  readonly #undelivered = new Map<string, Fields>();
  #saveTimer: NodeJS.Timeout | undefined;

  private constructor(file: SavedFile) {
    this.#file = file;
  }

  static async open(baseDir: string, log: Pick<Log, 'warn'>): Promise<MobileChatStore> {
    const store = new MobileChatStore(new SavedFile(join(baseDir, 'mobile-chat.json'), log));
    const { conversations, messages, pending, undelivered } = await store.#file.read();
    store.#conversations = itemsOf(conversations) as unknown as MobileConversation[];
    for (const [id, list] of Object.entries(fieldsOf(messages))) {
      store.#messages.set(id, itemsOf(list) as unknown as MobileMessage[]);
    }
    for (const [key, text] of Object.entries(fieldsOf(pending))) store.#pending.set(key, firstText(text) ?? '');
    for (const [taskId, frame] of Object.entries(fieldsOf(undelivered)))
      store.#undelivered.set(taskId, fieldsOf(frame));
    return store;
  }

  /** Most recently updated first. */
  list(): MobileConversation[] {
    return this.#conversations.toSorted((a, b) => b.updatedAt - a.updatedAt);
  }

  getMessages(conversationId: string): MobileMessage[] {
    return this.#messages.get(conversationId) ?? [];
  }

  recordQuery(conversationId: string, rawText: string): void {
    const text = rawText.trim();
    if (!conversationId || !text) return;
    const [title, now] = [text.slice(0, TITLE_LENGTH), Date.now()];
    const known = this.#touch(conversationId);
    if (known) known.title ||= title;
    else this.#conversations.push({ id: conversationId, title, createdAt: now, updatedAt: now });
    this.#addMessage(conversationId, 'user', text);
    this.#save();
  }

  /** Returns the turns that a killed run left unfinished. */
  listUnfinished(): { sessionId: string; taskId: string }[] {
    return [...this.#pending.keys()].map((key) => {
      const [sessionId = '', taskId = ''] = key.split('::');
      return { sessionId, taskId };
    });
  }

  listUndelivered(): [taskId: string, frame: Fields][] {
    return [...this.#undelivered];
  }

  /** Without a frame, forgets the task's. */
  keepUndelivered(taskId: string, frame?: Fields): void {
    if (frame) this.#undelivered.set(taskId, frame);
    else if (!this.#undelivered.delete(taskId)) return;
    this.#save();
  }

  recordResponse(conversationId: string, taskId: string, text: string, append: boolean, final: boolean): void {
    if (!conversationId || !taskId) return;
    const key = `${conversationId}::${taskId}`;
    const answer = (append ? (this.#pending.get(key) ?? '') : '') + text;
    this.#touch(conversationId);
    if (!final) {
      const isNew = !this.#pending.has(key);
      this.#pending.set(key, answer);
      // After a kill, the next run has to know about the turn.
      if (isNew) return this.#save();
      this.#saveTimer ??= setTimeout(() => this.#save(), STREAMING_SAVE_MS);
      return;
    }
    this.#pending.delete(key);
    if (answer.trim()) this.#addMessage(conversationId, 'assistant', answer.trim());
    this.#save();
  }

  close(): Promise<void> {
    if (this.#saveTimer) this.#save();
    return this.#file.close();
  }

  #touch(conversationId: string): MobileConversation | undefined {
    const conversation = this.#conversations.findLast(({ id }) => id === conversationId);
    if (conversation) conversation.updatedAt = Date.now();
    return conversation;
  }

  #addMessage(sessionId: string, role: MobileMessage['role'], text: string): void {
    const createdAt = Date.now();
    const id = `mobile-${createdAt}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
    this.#messages.set(sessionId, [...this.getMessages(sessionId), { id, sessionId, role, text, createdAt }]);
  }

  #save(): void {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    this.#file.write(this.#serialize());
  }

  /** Message lists are replaced, never changed, so they can be written while new messages arrive. */
  #serialize(): Iterable<string> {
    const conversations = indented(this.#conversations);
    const pending = indented(Object.fromEntries(this.#pending));
    const undelivered = indented(Object.fromEntries(this.#undelivered));
    const lists = [...this.#messages];
    return (function* () {
      yield `{\n  "conversations": ${conversations},\n  "messages": {`;
      for (const [index, [id, list]] of lists.entries()) {
        yield `${index === 0 ? '' : ','}\n    ${JSON.stringify(id)}: ${indented(list, 4)}`;
      }
      yield `\n  },\n  "pending": ${pending},\n  "undelivered": ${undelivered}\n}`;
    })();
  }
}

function indented(value: object, spaces = 2): string {
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${' '.repeat(spaces)}`);
}
