import { isUtf8 } from 'node:buffer';
import { readFile, stat } from 'node:fs/promises';
import { decodeText } from '#core/base';

/** How much of one file's text or changes is read. */
export const FILE_LIMIT = 2 * 1024 * 1024;
const LINE_FEED = 0x0a;
const PLUS = 0x2b;
const MINUS = 0x2d;

interface DecodedStart {
  text: string;
  isCut: boolean;
}

/** Decodes at most `FILE_LIMIT` bytes. Cuts at a line end: a partial character would break encoding detection. */
export function decodeStart(bytes: Buffer, isCut = bytes.length > FILE_LIMIT): DecodedStart {
  return { text: decodeText(startOf(bytes, isCut)).content.replace(/^\uFEFF/, ''), isCut };
}

/** Like `decodeStart`. If the change was to save an old text as UTF-8, the removed lines have another encoding. */
export function decodePatchStart(bytes: Buffer): DecodedStart {
  const isCut = bytes.length > FILE_LIMIT;
  const start = withAddedLines(bytes, startOf(bytes, isCut));
  if (isUtf8(start)) return { text: start.toString(), isCut };
  const lines = start.toString('latin1').split('\n');
  const isRemoved = (line: string) => line.startsWith('-');
  const [removed, others] = [true, false].map((side) =>
    Buffer.from(lines.filter((line) => isRemoved(line) === side).join('\n'), 'latin1'),
  ) as [Buffer, Buffer];
  if (isUtf8(removed) === isUtf8(others)) return { text: decodeText(start).content, isCut };
  const [old, present] = [removed, others].map((side) => decodeText(side).content.split('\n').values());
  return { text: lines.map((line) => (isRemoved(line) ? old : present)!.next().value).join('\n'), isCut };
}

/**
 * A few Chinese characters in an old encoding can also be valid UTF-8: "状态" is then "״̬". Such a patch is read like the
 * rest of its file.
 */
export async function rereadLike(path: string, patch: string, bytes: Buffer): Promise<string> {
  if (!/[\u0080-\u07ff]/.test(patch) || /[\u0800-\uffff]/.test(patch) || !isUtf8(bytes)) return patch;
  const { size } = await stat(path).catch(() => ({ size: Infinity }));
  const file = size <= FILE_LIMIT ? await readFile(path).catch(() => undefined) : undefined;
  if (!file || isUtf8(file)) return patch;
  const lines = decodeText(Buffer.concat([file, Buffer.from(`\n${patch}`)])).content.split('\n');
  return lines.slice(-patch.split('\n').length).join('\n');
}

const startOf = (bytes: Buffer, isCut: boolean) =>
  isCut ? bytes.subarray(0, bytes.lastIndexOf(LINE_FEED, FILE_LIMIT - 1) + 1) : bytes;

/** Git lists the removed lines of a change first. Cut among them, it would look like a deletion. */
function withAddedLines(patch: Buffer, start: Buffer): Buffer {
  let added = start.length;
  while (patch[added] === MINUS) added = patch.indexOf(LINE_FEED, added) + 1;
  let end = added;
  while (patch[end] === PLUS && end - added < start.length) end = patch.indexOf(LINE_FEED, end) + 1;
  return added > start.length ? Buffer.concat([start, patch.subarray(added, end)]) : start;
}
