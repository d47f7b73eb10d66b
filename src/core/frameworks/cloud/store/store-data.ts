import { setImmediate as nextTask } from 'node:timers/promises';
import { measureSync } from '#core/base';
import type { ChatMessage, Conversation } from '#shared/chat/chat';
import { type Fields, fieldsOf, isFields, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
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

const MESSAGES_START = ',"messages":{';
const FILE_END = '}}';
const PIECE_LENGTH = 256 * 1024;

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
    let piece = head.slice(0, -1) + MESSAGES_START;
    for (const [index, [id, list]] of lists.entries()) {
      piece += `\n${index === 0 ? '' : ','}${JSON.stringify(id)}:${JSON.stringify(list)}`;
      if (piece.length < PIECE_LENGTH) continue;
      yield piece;
      piece = '';
    }
    yield `${piece}\n${FILE_END}`;
  })();
}

/** Parses the file in pieces if it has the layout written above. */
export async function decodeStoreData(content: Buffer): Promise<unknown> {
  return (await parseByLines(content)) ?? parse(content.toString());
}

const parse = (text: string) => measureSync('json.load', 'cloud-chat', () => parseJson(text));

/** Returns undefined if the file has any other layout than the one written above. */
async function parseByLines(content: Buffer): Promise<Fields | undefined> {
  let end = content.indexOf('\n');
  const firstLine = content.toString('utf8', 0, Math.max(end, 0));
  const head = firstLine.endsWith(MESSAGES_START) ? parse(firstLine + FILE_END) : undefined;
  if (!isFields(head)) return undefined;
  const lists: [string, unknown][] = [];
  for (let pausedAt = 0; ;) {
    const start = end + 1;
    end = content.indexOf('\n', start);
    if (end < 0) {
      return content.toString('utf8', start) === FILE_END
        ? { ...head, messages: Object.fromEntries(lists) }
        : undefined;
    }
    const entry = parse(`{${content.toString('utf8', start, end).replace(/^,/, '')}}`);
    if (!isFields(entry)) return undefined;
    lists.push(...Object.entries(entry));
    if (end - pausedAt < PIECE_LENGTH) continue;
    pausedAt = end;
    await nextTask();
  }
}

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
