import { setImmediate as nextTask } from 'node:timers/promises';
import { type Fields, fieldsOf, firstText, isFields, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

export const CHAT_FILE = 'mobile-chat.json';
const TITLE_LENGTH = 40;
const MESSAGES_PER_PIECE = 100;
const PIECE_LENGTH = 256 * 1024;

const MESSAGES_START = '\n  "messages": {';
const MESSAGES_END = '\n  }';
const LIST_START = '\n    "';
const LIST_END = '\n    ]';
const MESSAGE_END = '\n      }';

export interface MobileConversation {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
}

export interface MobileMessage {
  id: string;
  sessionId: string;
  role: 'user' | 'assistant';
  text: string;
  createdAt: number;
  /** The id by which the cloud knows the turn. Only questions have it. */
  syncInteractionId?: string;
}

/** The phone's conversations by id. They are replaced, never changed, so they can be written while messages arrive. */
export interface MobileChat {
  conversations: ReadonlyMap<string, MobileConversation>;
  messages: ReadonlyMap<string, readonly MobileMessage[]>;
}

export const CHAT_FORMAT = {
  initial: (): MobileChat => ({ conversations: new Map(), messages: new Map() }),
  decode: decodeChat,
  parse: (json: unknown) => (isFields(json) ? parseChat(json) : undefined),
  serialize: serializeChat,
};

/** Skips messages that were added before. A blank one only shows that its conversation is in use. */
export function withMessages(chat: MobileChat, added: readonly MobileMessage[]): MobileChat {
  const conversations = new Map(chat.conversations);
  for (const { sessionId: id, role, text, createdAt } of added) {
    const known = conversations.get(id);
    if (!known && role === 'assistant') continue;
    const title = known?.title || (role === 'user' ? text.slice(0, TITLE_LENGTH) : '');
    conversations.set(id, { id, title, createdAt: known?.createdAt ?? createdAt, updatedAt: createdAt });
  }
  const messages = new Map(chat.messages);
  for (const sessionId of new Set(added.map((message) => message.sessionId))) {
    const list = messages.get(sessionId) ?? [];
    const lastIds = list.slice(-added.length).map(({ id }) => id);
    const own = added.filter(({ id, text, ...each }) => each.sessionId === sessionId && text && !lastIds.includes(id));
    if (own.length > 0) messages.set(sessionId, [...list, ...own]);
  }
  return { conversations, messages };
}

/** A conversation's title is its first question, and it isn't kept without any messages. */
export function withoutMessages(
  chat: MobileChat,
  conversationId: string,
  isGone: (message: MobileMessage) => boolean,
): MobileChat {
  const known = chat.messages.get(conversationId) ?? [];
  const left = known.filter((message) => !isGone(message));
  if (left.length === known.length) return chat;
  const [conversations, messages] = [new Map(chat.conversations), new Map(chat.messages)];
  const conversation = conversations.get(conversationId);
  const title = left.find(({ role }) => role === 'user')?.text.slice(0, TITLE_LENGTH) ?? '';
  if (conversation) conversations.set(conversationId, { ...conversation, title });
  messages.set(conversationId, left);
  if (left.length === 0) for (const records of [conversations, messages]) records.delete(conversationId);
  return { conversations, messages };
}

function parseChat({ conversations, messages, pending }: Fields): MobileChat {
  const rows = itemsOf(conversations) as unknown as MobileConversation[];
  const lists = Object.entries(fieldsOf(messages)).map(
    ([id, list]) => [id, itemsOf(list) as unknown as MobileMessage[]] as const,
  );
  const chat = { conversations: new Map(rows.map((row) => [row.id, row])), messages: new Map(lists) };
  // Earlier versions kept unfinished answers here. Those that are left were broken off.
  const brokenOff = Object.entries(fieldsOf(pending)).map(([key, answer]): MobileMessage => {
    const [sessionId = ''] = key.split('::');
    const createdAt = chat.conversations.get(sessionId)?.updatedAt ?? 0;
    return { id: `mobile-${key}`, sessionId, role: 'assistant', text: firstText(answer)?.trim() ?? '', createdAt };
  });
  return withMessages(chat, brokenOff);
}

/** Returns the file in pieces, because it may have 100 MB after a year. */
function* serializeChat({ conversations, messages }: MobileChat): Iterable<string> {
  let piece = `{\n  "conversations": ${indented([...conversations.values()], 2)},${MESSAGES_START}`;
  let separator = '';
  for (const [id, list] of messages) {
    piece += `${separator}${LIST_START}${JSON.stringify(id).slice(1)}: [`;
    separator = ',';
    for (let at = 0; at < list.length; at += MESSAGES_PER_PIECE) {
      const items = indented(list.slice(at, at + MESSAGES_PER_PIECE), 4).slice(1, -LIST_END.length);
      piece += at === 0 ? items : `,${items}`;
      if (piece.length < PIECE_LENGTH) continue;
      yield piece;
      piece = '';
    }
    piece += LIST_END;
  }
  yield `${piece}${MESSAGES_END},\n  "pending": {}\n}`;
}

function indented(value: object, spaces: number): string {
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${' '.repeat(spaces)}`);
}

/** Parses the file in pieces, each of which ends with a message. */
export async function decodeChat(content: Buffer): Promise<unknown> {
  const start = content.indexOf(MESSAGES_START) + MESSAGES_START.length;
  const end = content.indexOf(MESSAGES_END, start);
  const chat = parseJson(content.toString('utf8', 0, start) + content.toString('utf8', Math.max(start, end)));
  const messages = new Map<string, unknown[]>();
  let isParsed = isFields(chat);
  let openList = '';
  for (let at = start; isParsed && at < end;) {
    const cut = content.indexOf(`${MESSAGE_END},`, at + PIECE_LENGTH);
    const isLast = cut < 0 || cut > end;
    const pieceEnd = isLast ? end : cut + MESSAGE_END.length;
    const text = openList + content.toString('utf8', at, pieceEnd);
    const lists = parseJson(`{${text}${isLast ? '' : ']'}}`);
    isParsed = isFields(lists);
    for (const [id, list] of Object.entries(fieldsOf(lists)))
      messages.set(id, [...(messages.get(id) ?? []), ...itemsOf(list)]);
    const lastList = text.lastIndexOf(LIST_START);
    openList = text.slice(lastList, text.indexOf('[\n', lastList) + 1);
    at = pieceEnd + 1;
    await nextTask();
  }
  // A small file may have any other layout.
  return isParsed ? { ...fieldsOf(chat), messages: Object.fromEntries(messages) } : parseJson(content.toString());
}
