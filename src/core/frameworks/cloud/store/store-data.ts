import { decodeMessages } from '#core/base';
import type { ChatMessage, Conversation } from '#shared/chat/chat';
import { type Fields, fieldsOf, isFields, itemsOf } from '#shared/lib/fields';
import { externalKeyOf } from './topic-rows.ts';

/** Rows and message lists are replaced, never changed, so a save can work on a shallow copy. */
export interface StoreData {
  conversations: Map<string, Conversation>;
  /** By conversation id, oldest first. */
  messages: Map<string, readonly ChatMessage[]>;
  lastSeqByConvId: Map<string, number>;
  readSeqByConvId: Map<string, number>;
  /** When the topic's history was last merged. */
  historyLoadedByConvId: Map<string, number>;
  /** When a topic list first named the topic. Only such a topic can disappear from the list. */
  listedByConvId: Map<string, number>;
  fileUrlToLocal: Map<string, string>;
}

export const TOPIC_MAPS = ['lastSeqByConvId', 'readSeqByConvId', 'historyLoadedByConvId', 'listedByConvId'] as const;

const LAYOUT = { name: 'cloud-chat', start: ',"messages":{\n', separator: '\n,"', end: '\n}}' };

/** A field of the wrong type reads as empty. */
export function readStoreData(file: Fields = {}): StoreData {
  const entriesOf = (value: unknown) => Object.entries(fieldsOf(value));
  const numbers = (value: unknown) =>
    new Map(entriesOf(value).filter((entry): entry is [string, number] => Number.isFinite(entry[1])));
  const rows = itemsOf(file.conversations).filter(({ id }) => typeof id === 'string') as unknown as Conversation[];
  const messagesOf = (list: unknown) =>
    itemsOf(list).filter(({ blocks }) => Array.isArray(blocks) && blocks.every(isFields)) as unknown as ChatMessage[];
  return {
    conversations: new Map(rows.map((row) => [row.id, row])),
    messages: new Map(entriesOf(file.messages).map(([id, list]) => [id, messagesOf(list)])),
    lastSeqByConvId: numbers(file.lastSeqByConvId),
    readSeqByConvId: numbers(file.readSeqByConvId),
    historyLoadedByConvId: numbers(file.historyLoadedByConvId),
    listedByConvId: numbers(file.listedByConvId),
    fileUrlToLocal: new Map(
      entriesOf(file.fileUrlToLocal).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
    ),
  };
}

/** Returns one JSON object in pieces. Each conversation's messages get a line, so it can be parsed in pieces too. */
export function serializeStoreData({ conversations, messages, ...maps }: StoreData): Iterable<string> {
  const head = JSON.stringify({
    conversations: [...conversations.values()],
    ...Object.fromEntries(Object.entries(maps).map(([name, map]) => [name, Object.fromEntries<unknown>(map)])),
  });
  const lists = [...messages];
  return (function* () {
    yield head.slice(0, -1) + LAYOUT.start;
    for (const [index, [id, list]] of lists.entries())
      yield `${index === 0 ? '' : '\n,'}${JSON.stringify(id)}:${JSON.stringify(list)}`;
    yield LAYOUT.end;
  })();
}

export const decodeStoreData = (content: Buffer) => decodeMessages(content, LAYOUT);

/** Adds to `stored` what was changed in memory before the file could be read. */
export function addUnsaved(stored: StoreData, unsaved: StoreData): void {
  const topics = new Map([...stored.conversations.values()].map((row) => [externalKeyOf(row), row]));
  topics.delete('');
  for (const [unsavedId, row] of unsaved.conversations) {
    // A topic that the cloud listed meanwhile got a new id, because the stored conversation wasn't known.
    const { id, createdAt } = topics.get(externalKeyOf(row)) ?? row;
    stored.conversations.set(id, { ...row, id, createdAt });
    const earlier = stored.messages.get(id) ?? [];
    const keyOf = (message: ChatMessage) => `${message.syncInteractionId ?? message.id}:${message.role}`;
    const known = new Set(earlier.map(keyOf));
    const added = (unsaved.messages.get(unsavedId) ?? []).filter((message) => !known.has(keyOf(message)));
    stored.messages.set(id, [...earlier, ...added.map((message) => ({ ...message, conversationId: id }))]);
  }
  for (const name of TOPIC_MAPS) {
    for (const [key, value] of unsaved[name]) stored[name].set(key, Math.max(value, stored[name].get(key) ?? value));
  }
  for (const [url, path] of unsaved.fileUrlToLocal) stored.fileUrlToLocal.set(url, path);
}
