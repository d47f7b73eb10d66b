import { setImmediate as nextTask } from 'node:timers/promises';
import { type Fields, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { measureSync } from '../log/slow-calls.ts';

const PIECE_LENGTH = 256 * 1024;

/** How a JSON object separates its member "messages", which makes it large, and the conversations in that member. */
export interface MessagesLayout {
  /** What a report of slow calls names the file. */
  name: string;
  start: string;
  /** Ends with the quote of the next conversation's id. */
  separator: string;
  end: string;
}

/** Parses the file by conversations, because it may have 100 MB after a year. */
export async function decodeMessages(content: Buffer, layout: MessagesLayout): Promise<unknown> {
  const parse = (text: string) => measureSync('json.load', layout.name, () => parseJson(text));
  // A small file may have any other layout.
  return (await parseInPieces(content, layout, parse)) ?? parse(content.toString());
}

async function parseInPieces(
  content: Buffer,
  { start, separator, end }: MessagesLayout,
  parse: (text: string) => unknown,
): Promise<Fields | undefined> {
  const startAt = content.indexOf(start);
  const endAt = content.indexOf(end, startAt);
  if (startAt < 0 || endAt < 0) return undefined;
  let at = startAt + start.length;
  const rest = parse(content.toString('utf8', 0, at) + content.toString('utf8', endAt));
  if (!isFields(rest)) return undefined;
  const lists: [string, unknown][] = [];
  for (let pausedAt = at; at < endAt;) {
    const next = content.indexOf(separator, at);
    const pieceEnd = next < 0 ? endAt : Math.min(next, endAt);
    const piece = parse(`{${content.toString('utf8', at, pieceEnd)}}`);
    if (!isFields(piece)) return undefined;
    lists.push(...Object.entries(piece));
    at = pieceEnd + separator.length - 1;
    if (at - pausedAt < PIECE_LENGTH) continue;
    pausedAt = at;
    await nextTask();
  }
  return { ...rest, messages: Object.fromEntries(lists) };
}
