/*
 * Keeps one user's phone conversations in memory and mirrors them to a JSON file. Each recording
 * method passes `StateFile` a function that derives a new chat from the current one, and the
 * reading methods look at its present state. An answer collects in `pending` frame by frame and
 * becomes a message with its final frame. What is still pending when the file is opened therefore
 * belongs to turns that a previous run didn't finish.
 */
import { join } from 'node:path';
import { type Log, StateFile } from '#core/base';
import { type Fields, fieldsOf, firstText, isFields, itemsOf } from '#shared/lib/fields';

const TITLE_LENGTH = 40;
/** Each save writes the whole file, which grows with every conversation. */
const STREAMING_SAVE_MS = 30_000;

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

/** It is replaced, never changed, so it can be written while new messages arrive. */
interface MobileChat {
  /**
   * Holds only the heading data. The messages are kept apart under the same id, so a conversation
   * can have messages without being listed here.
   */
  conversations: readonly MobileConversation[];
  messages: ReadonlyMap<string, readonly MobileMessage[]>;
  /** The answers of running turns, by conversation and task id. */
  pending: ReadonlyMap<string, string>;
  /** The frames that end a turn, by task id, until the cloud has read them. */
  undelivered: ReadonlyMap<string, Fields>;
}

const FORMAT = {
  initial: (): MobileChat => ({ conversations: [], messages: new Map(), pending: new Map(), undelivered: new Map() }),
  // JSON that isn't an object yields undefined instead of a chat.
  parse: (json: unknown) => (isFields(json) ? parseChat(json) : undefined),
  serialize: serializeChat,
};

/** A plain record of one user's phone conversations, as they passed the relay. */
export class MobileChatStore {
  readonly #file: StateFile<MobileChat>;

  private constructor(file: StateFile<MobileChat>) {
    this.#file = file;
  }

  /** `onRecovered` is called if the file could be read only some time later. */
  static async open(baseDir: string, log: Pick<Log, 'warn'>, onRecovered?: () => void): Promise<MobileChatStore> {
    const file = new StateFile(join(baseDir, 'mobile-chat.json'), FORMAT, {
      log,
      readFailure: '[mobileMirror] 手机会话记录读取失败',
      writeFailure: '[mobileMirror] 手机会话记录写入失败',
      onRecovered,
    });
    await file.open();
    return new MobileChatStore(file);
  }

  /** Most recently updated first. */
  list(): MobileConversation[] {
    // `toSorted` copies, so the state keeps its own order. Conversations updated in the same
    // millisecond stay in the order in which they were added.
    return this.#file.state.conversations.toSorted((a, b) => b.updatedAt - a.updatedAt);
  }

  getMessages(conversationId: string): readonly MobileMessage[] {
    return this.#file.state.messages.get(conversationId) ?? [];
  }

  recordQuery(conversationId: string, rawText: string): void {
    const text = rawText.trim();
    if (!conversationId || !text) return;
    const message = { ...newMessage(conversationId, 'user'), text };
    this.#file.note((chat) => {
      // The first question creates the conversation, and later ones just move its time forward.
      const conversations = withQuery(chat.conversations, message);
      return withMessage({ ...chat, conversations }, message);
    });
  }

  /** Returns the turns that a killed run left unfinished. */
  listUnfinished(): { sessionId: string; taskId: string }[] {
    return [...this.#file.state.pending.keys()].map((key) => {
      const [sessionId = '', taskId = ''] = key.split('::');
      return { sessionId, taskId };
    });
  }

  listUndelivered(): [taskId: string, frame: Fields][] {
    return [...this.#file.state.undelivered];
  }

  /** Without a frame, forgets the task's. */
  keepUndelivered(taskId: string, frame?: Fields): void {
    this.#file.note((chat) => {
      // Edits a copy, because the present map may be in the middle of being written.
      const undelivered = new Map(chat.undelivered);
      if (frame) undelivered.set(taskId, frame);
      else if (!undelivered.delete(taskId)) return chat;
      return { ...chat, undelivered };
    });
  }

  /**
   * Takes one frame of an answer. With `append` the text is added to what is pending, otherwise it
   * replaces it. The first frame of a turn and the final one are saved without delay, those
   * between may wait up to `STREAMING_SAVE_MS`.
   */
  recordResponse(conversationId: string, taskId: string, text: string, append: boolean, final: boolean): void {
    if (!conversationId || !taskId) return;
    // `listUnfinished` splits this key again, so neither id may contain `::`.
    const key = `${conversationId}::${taskId}`;
    const message = final && newMessage(conversationId, 'assistant');
    // After a kill, the next run has to know about the turn.
    const canWait = !final && this.#file.state.pending.has(key);
    this.#file.note(
      (chat) => {
        // Reads the pending text from the chat being edited, so frames add up in order: `前半` and
        // then `后半 ` give `前半后半 `, which is trimmed only at the end. Trimming each frame would
        // lose spaces between words.
        const answer = (append ? (chat.pending.get(key) ?? '') : '') + text;
        const pending = new Map(chat.pending).set(key, answer);
        if (!message) return { ...chat, pending };
        // Changes the copy made above, not the state. The turn leaves `pending` in the same edit
        // that adds its message, so no save can hold both or neither.
        pending.delete(key);
        // Does nothing for a conversation without a recorded question. The answer is stored under
        // its id all the same.
        const conversations = touched(chat.conversations, conversationId, message.createdAt);
        return withMessage({ ...chat, conversations, pending }, { ...message, text: answer.trim() });
      },
      canWait ? STREAMING_SAVE_MS : 0,
    );
  }

  close(): Promise<void> {
    return this.#file.close();
  }
}

function newMessage(sessionId: string, role: MobileMessage['role']): MobileMessage {
  const createdAt = Date.now();
  // The random part tells apart messages of the same millisecond. It is padded because a short
  // fraction gives fewer than four characters: 0.5 is `0.i` in base 36 and becomes `i000`.
  const id = `mobile-${createdAt}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
  return { id, sessionId, role, text: '', createdAt };
}

/** Leaves out a blank message. */
function withMessage(chat: MobileChat, message: MobileMessage): MobileChat {
  if (!message.text) return chat;
  // Builds a new list and a new map, which keeps earlier states intact for a write in progress.
  const list = [...(chat.messages.get(message.sessionId) ?? []), message];
  return { ...chat, messages: new Map(chat.messages).set(message.sessionId, list) };
}

type Conversations = MobileChat['conversations'];

function touched(conversations: Conversations, id: string, updatedAt: number): Conversations {
  return conversations.map((conversation) => (conversation.id === id ? { ...conversation, updatedAt } : conversation));
}

function withQuery(conversations: Conversations, { sessionId: id, text, createdAt }: MobileMessage): Conversations {
  const title = text.slice(0, TITLE_LENGTH);
  if (!conversations.some((conversation) => conversation.id === id))
    return [...conversations, { id, title, createdAt, updatedAt: createdAt }];
  // An existing title stays. Only a conversation whose title is empty takes it from this question.
  return touched(conversations, id, createdAt).map((conversation) =>
    conversation.id === id && !conversation.title ? { ...conversation, title } : conversation,
  );
}

function parseChat({ conversations, messages, pending, undelivered }: Fields): MobileChat {
  // Going through entries into a `Map` keeps a key such as `__proto__` an ordinary key.
  const mapOf = <T>(value: unknown, parse: (each: unknown) => T) =>
    new Map(Object.entries(fieldsOf(value)).map(([key, each]) => [key, parse(each)]));
  return {
    conversations: itemsOf(conversations) as unknown as MobileConversation[],
    messages: mapOf(messages, (list) => itemsOf(list) as unknown as MobileMessage[]),
    pending: mapOf(pending, (text) => firstText(text) ?? ''),
    undelivered: mapOf(undelivered, fieldsOf),
  };
}

/** Returns the conversations in pieces, because the file grows with each of them. */
function* serializeChat({ conversations, messages, pending, undelivered }: MobileChat): Iterable<string> {
  yield `{\n  "conversations": ${indented(conversations)},\n  "messages": {`;
  // Empty before the first conversation and a comma from then on, so there is no trailing comma,
  // and without messages the braces still close correctly.
  let separator = '';
  for (const [id, list] of messages) {
    yield `${separator}\n    ${JSON.stringify(id)}: ${indented(list, 4)}`;
    separator = ',';
  }
  // `Object.fromEntries` defines own properties, so even the key `__proto__` reaches the file.
  yield `\n  },\n  "pending": ${indented(Object.fromEntries(pending))}`;
  yield `,\n  "undelivered": ${indented(Object.fromEntries(undelivered))}\n}`;
}

function indented(value: object, spaces = 2): string {
  // `JSON.stringify` escapes line breaks inside strings, so the replacement meets only those of
  // the layout and leaves the texts unchanged.
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${' '.repeat(spaces)}`);
}
