import { decodeMessages } from '#core/base';
import { type Fields, fieldsOf, isFields, itemsOf, textOf } from '#shared/lib/fields';

export const CHAT_FILE = 'mobile-chat.json';
const TITLE_LENGTH = 40;
const LAYOUT = { name: 'mobile-chat', start: '\n  "messages": {\n    ', separator: ',\n    "', end: '\n  }' };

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

/** The messages by conversation id. The lists are replaced, never changed, so they can be written while messages arrive. */
export type MobileChat = ReadonlyMap<string, readonly MobileMessage[]>;

export const CHAT_FORMAT = {
  initial: (): MobileChat => new Map(),
  decode: decodeChat,
  parse: (json: unknown) => (isFields(json) ? parseChat(json) : undefined),
  serialize: serializeChat,
};

export function decodeChat(content: Buffer): Promise<unknown> {
  return decodeMessages(content, LAYOUT);
}

/** Skips messages that were added before. */
export function withMessages(chat: MobileChat, added: readonly MobileMessage[]): MobileChat {
  const edited = new Map(chat);
  for (const sessionId of new Set(added.map((message) => message.sessionId))) {
    const list = edited.get(sessionId) ?? [];
    const known = new Set(list.map(({ id }) => id));
    const own = added.filter((message) => message.sessionId === sessionId && !known.has(message.id));
    edited.set(sessionId, [...list, ...own]);
  }
  return edited;
}

/** A conversation begins with its first question, which is its title. */
export function conversationsOf(chat: MobileChat): MobileConversation[] {
  return [...chat].flatMap(([id, messages]) => {
    const question = messages.find(({ role }) => role === 'user');
    if (!question) return [];
    const { text, createdAt } = question;
    return { id, title: text.slice(0, TITLE_LENGTH), createdAt, updatedAt: messages.at(-1)!.createdAt };
  });
}

function parseChat({ messages, pending }: Fields): MobileChat {
  const lists = Object.entries(fieldsOf(messages)).map(
    ([id, list]) => [id, itemsOf(list) as unknown as MobileMessage[]] as const,
  );
  const chat = new Map(lists);
  // Earlier versions kept unfinished answers here. Those that are left were broken off.
  const brokenOff = Object.entries(fieldsOf(pending)).flatMap(([key, answer]): MobileMessage[] => {
    const [sessionId = ''] = key.split('::');
    const text = textOf(answer);
    const createdAt = chat.get(sessionId)?.at(-1)?.createdAt ?? 0;
    return text ? [{ id: `mobile-${key}`, sessionId, role: 'assistant', text, createdAt }] : [];
  });
  return withMessages(chat, brokenOff);
}

function* serializeChat(chat: MobileChat): Iterable<string> {
  yield `{\n  "conversations": ${indented(conversationsOf(chat), 2)},${LAYOUT.start}`;
  let separator = '';
  for (const [id, messages] of chat) {
    yield `${separator}${JSON.stringify(id)}: ${indented(messages, 4)}`;
    separator = ',\n    ';
  }
  yield `${LAYOUT.end},\n  "pending": {}\n}`;
}

function indented(value: object, spaces: number): string {
  return JSON.stringify(value, null, 2).replaceAll('\n', `\n${' '.repeat(spaces)}`);
}
