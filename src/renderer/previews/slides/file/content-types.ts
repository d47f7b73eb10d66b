import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';

const LIST = '[Content_Types].xml';
const OVERRIDE = /<Override\b[^<>]*>(?:\s*<\/Override>)?/g;

/** Removes the content types of parts that the archive lacks. Returns undefined if there are none. */
export async function repairPptxContentTypes(
  buffer: ArrayBuffer,
): Promise<{ buffer: ArrayBuffer; removed: string[] } | undefined> {
  const files = unzipSync(new Uint8Array(buffer));
  if (!files[LIST]) return undefined;
  const removed: string[] = [];
  const list = strFromU8(files[LIST]).replace(OVERRIDE, (entry) => {
    const part = /\sPartName\s*=\s*(["'])\/?(.*?)\1/.exec(entry)?.[2];
    if (!part || Object.hasOwn(files, part)) return entry;
    removed.push(part);
    return '';
  });
  if (removed.length === 0) return undefined;
  return { buffer: zipSync({ ...files, [LIST]: strToU8(list) }, { level: 1 }).slice().buffer, removed };
}
