import { CLOUD_FILES_ROOT_ID, type CloudListOptions, DRIVE_LIST_PAGE_SIZE } from '#shared/drive/files';
import { DRIVE_FILES_PATH } from '#shared/drive/protocol';
import { fieldsOf, textOf } from '#shared/lib/fields';

const LIST_KEYWORD_MAX = 100;
const LIST_MIME_MAX = 20;
const LIST_PAGE_SIZE_MAX = 200;

/** `encodeURIComponent` throws on half of a surrogate pair, which the detour replaces. */
const encode = (text: string) => encodeURIComponent(Buffer.from(text).toString());

/** Makes text safe inside a quoted literal of a query expression, and inside the URL. */
function encodeQueryLiteral(text: string): string {
  return encode(text.replace(/[\\']/g, '\\$&')).replaceAll("'", '%27');
}

const quoted = (text: string) => `'${encodeQueryLiteral(text)}'`;

export const buildDriveCreateFolderUrl = (base: string) => `${base}${DRIVE_FILES_PATH}`;

function childrenUrl(base: string, folderId: string): string {
  const folder = quoted(folderId.trim() || CLOUD_FILES_ROOT_ID);
  return `${base}${DRIVE_FILES_PATH}?queryParam=recycled=false%20and%20parentFolder=${folder}`;
}

export function buildDriveListUrl(
  base: string,
  folderId: string,
  cursor?: string,
  options: CloudListOptions = {},
): string {
  const types = (options.mimeTypes ?? []).flatMap((type) => textOf(type) ?? []).map(quoted);
  const keyword = textOf(options.keyword);
  const orderBy = textOf(options.orderBy);
  return [
    childrenUrl(base, folderId),
    types.length === 1 && `%20and%20mimeType=${types[0]}`,
    types.length > 1 && `%20and%20mimeType%20in%20(${types.join(',')})`,
    keyword && `%20and%20fileName%20contains%20${quoted(keyword)}`,
    '&fields=files(id,mimeType,fileName,size,editedTime),nextCursor',
    `&pageSize=${wholeSize(options.pageSize) || DRIVE_LIST_PAGE_SIZE}`,
    orderBy && `&orderBy=${encode(orderBy)}`,
    cursor && `&cursor=${encode(cursor)}`,
  ]
    .filter(Boolean)
    .join('');
}

export function buildDriveFindChildUrl(base: string, folderId: string, name: string): string {
  return `${childrenUrl(base, folderId)}%20and%20fileName=${quoted(name)}&fields=files(id,mimeType)`;
}

/** Returns the trimmed id, unless it would address another resource as a path segment. */
export function entryIdOf(id: unknown): string | undefined {
  const text = textOf(id);
  return text === '.' || text === '..' ? undefined : text;
}

/** For deletion and renaming. The id must have passed `entryIdOf`. */
export function buildDriveEntryUrl(base: string, id: string): string {
  return `${base}${DRIVE_FILES_PATH}/${encode(id.trim())}`;
}

export const buildDriveFileUrl = (base: string, id: string) =>
  `${buildDriveEntryUrl(base, id)}?fields=id,mimeType,fileName,size,editedTime,parentFolder`;

export const buildDriveContentUrl = (base: string, id: string) => `${buildDriveEntryUrl(base, id)}?form=content`;

export function buildDriveMoveUrl(base: string, id: string, target: string, source: string): string {
  const folders = `addParentFolder=${encode(target.trim())}&removeParentFolder=${encode(source.trim())}`;
  return `${buildDriveEntryUrl(base, id)}?fields=id,fileName,parentFolder&${folders}`;
}

function wholeSize(value: unknown): number {
  const size = typeof value === 'string' ? Number(value) : value;
  return typeof size === 'number' && Number.isFinite(size) && size > 0 ? Math.floor(size) : 0;
}

/** Cleans the filters that come from outside. Returns undefined if none is left. */
export function normalizeListOptions(options: unknown): CloudListOptions | undefined {
  const fields = fieldsOf(options);
  const keyword = textOf(fields.keyword)?.slice(0, LIST_KEYWORD_MAX);
  const types: unknown[] = Array.isArray(fields.mimeTypes) ? fields.mimeTypes : [];
  const mimeTypes = types.flatMap((type) => textOf(type)?.slice(0, 120) ?? []).slice(0, LIST_MIME_MAX);
  const pageSize = Math.min(wholeSize(fields.pageSize), LIST_PAGE_SIZE_MAX);
  const orderBy = textOf(fields.orderBy) ?? '';
  const cleaned = {
    ...(keyword && { keyword }),
    ...(mimeTypes.length > 0 && { mimeTypes }),
    ...(pageSize > 0 && { pageSize }),
    ...(/^[\w\s,.+:-]{1,60}$/.test(orderBy) && { orderBy }),
  };
  return Object.keys(cleaned).length > 0 ? cleaned : undefined;
}
