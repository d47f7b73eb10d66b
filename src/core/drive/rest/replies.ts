/*
 * Turns the drive's reply bodies and status codes into typed values and user-facing errors. The
 * parsers read a body as loose fields and mark missing or unusable ones as null or undefined,
 * leaving it to the caller to decide what that means. The size and change time they extract form a
 * version, which the two comparison functions use to tell whether a file's content changed.
 */
import type { CloudFileEntry, CloudFileListPage, CloudSpaceUsage, DriveFailure } from '#shared/drive/files';
import { DRIVE_FOLDER_MIME_TYPE, DRIVE_SPACE_FULL_CODE } from '#shared/drive/protocol';
import { DRIVE_AUTH_ERROR, DRIVE_FOLDER_MISSING_ERROR } from '#shared/drive/texts';
import { type Fields, fieldsOf, firstText, itemsOf, numericOf, textOf, textsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

export const DRIVE_PARSE_ERROR = '云空间返回的内容无法识别，请稍后重试';
const DRIVE_SERVICE_ERROR = '云空间服务暂时不可用，请稍后重试';

export type ReadFailure = Pick<DriveFailure, 'error' | 'authFailed'>;

/** Whether the drive may have sent this. A company gateway or a Wi-Fi portal answers any request with a page. */
export const isDriveReply = (body: string) => !body.trim() || parseJson(body) !== undefined;

export const bodyFields = (body: string): Fields => fieldsOf(parseJson(body));

/** Accepts seconds, milliseconds and date texts. */
export function parseDriveEditedTime(value: unknown): string | null {
  const text = textOf(value);
  const time = text && /^\d+$/.test(text) ? Number(text) : (text ?? value);
  if (typeof time !== 'number' && !text) return null;
  // Numbers below 1e12 count as seconds: 1767225600 is multiplied by 1000, while 1767225600000 is
  // taken as it is. Both give the start of 2026 in UTC.
  const date = new Date(typeof time === 'number' ? time * (time < 1e12 ? 1000 : 1) : String(text));
  // An unreadable text or a number out of range, such as 1e99, gives an invalid date, on which
  // `toISOString` would throw.
  return Number.isNaN(date.getTime()) ? null : date.toISOString();
}

/** Tells one content of a drive file from another. */
export interface DriveVersion {
  size: number | null;
  modifiedAt: string | null;
}

/** Returns false if the drive doesn't tell when a file was changed. */
export function isSameVersion(a: DriveVersion, b: DriveVersion): boolean {
  // An unknown size is taken from the other side, so it never makes a difference: 5 and null
  // compare as 5 and 5, but 5 and 6 differ.
  return a.modifiedAt !== null && a.modifiedAt === b.modifiedAt && (a.size ?? b.size) === (b.size ?? a.size);
}

/** Returns false if the drive doesn't tell when a file was changed. */
export function isOtherVersion(a: DriveVersion, b: DriveVersion): boolean {
  // Not the negation of `isSameVersion`: if a time is missing, both are false. Code that needs
  // certainty must ask for the one it depends on.
  return a.modifiedAt !== null && b.modifiedAt !== null && !isSameVersion(a, b);
}

function parseDriveFileEntry(item: Fields): CloudFileEntry | null {
  const id = textOf(item.id);
  const name = firstText(item.fileName);
  // `parseDriveListPage` leaves such items out, so one incomplete item doesn't spoil the page.
  if (!id || !name) return null;
  const isFolder = item.mimeType === DRIVE_FOLDER_MIME_TYPE;
  return {
    id,
    name,
    isFolder,
    size: isFolder ? null : (numericOf(item.size) ?? null),
    modifiedAt: parseDriveEditedTime(item.editedTime),
  };
}

export function parseDriveListPage(body: string): Pick<CloudFileListPage, 'entries' | 'nextCursor'> | null {
  const value = parseJson(body);
  // Null stands for a body without a usable JSON value, so that the caller can report an error
  // instead of showing an empty folder.
  if (value === undefined || value === null) return null;
  const { files, nextCursor } = fieldsOf(value);
  return {
    entries: itemsOf(files).flatMap((item) => parseDriveFileEntry(item) ?? []),
    nextCursor: firstText(nextCursor) ?? null,
  };
}

export function parseDriveFirstEntry(body: string): { id: string; isFolder: boolean } | null {
  // Skips items without an id. Unlike the list parser, it doesn't need a name.
  for (const item of itemsOf(bodyFields(body).files)) {
    const id = textOf(item.id);
    if (id) return { id, isFolder: item.mimeType === DRIVE_FOLDER_MIME_TYPE };
  }
  return null;
}

export interface DriveFile extends DriveVersion {
  name?: string;
  parentId?: string;
  isFolder?: boolean;
}

export function parseDriveFile(body: string): DriveFile {
  const { fileName, mimeType, size, editedTime, parentFolder } = bodyFields(body);
  return {
    name: firstText(fileName),
    parentId: textsOf(parentFolder)[0],
    isFolder: mimeType === DRIVE_FOLDER_MIME_TYPE,
    size: numericOf(size) ?? null,
    modifiedAt: parseDriveEditedTime(editedTime),
  };
}

export const parseDriveFolderId = (body: string) => textOf(bodyFields(body).id);
export const parseDriveFileName = (body: string) => firstText(bodyFields(body).fileName);

/**
 * The amounts are zero only to keep the result's shape; `ok` tells that they mean nothing.
 */
export function spaceFailure(failure: ReadFailure): CloudSpaceUsage {
  return { ok: false, ...failure, totalBytes: 0, usedBytes: 0, availableBytes: 0 };
}

export function parseDriveSpace(body: string): CloudSpaceUsage {
  const { storageQuota, user } = bodyFields(body);
  const total = numericOf(fieldsOf(storageQuota).userCapacity);
  const used = numericOf(fieldsOf(storageQuota).usedSpace);
  // Compares with undefined, because 0 used bytes is a valid answer.
  if (total === undefined || used === undefined) return spaceFailure({ error: DRIVE_PARSE_ERROR });
  return buildCloudSpaceUsage(total, used, textOf(fieldsOf(user).displayName));
}

function buildCloudSpaceUsage(total: number, used: number, account?: string): CloudSpaceUsage {
  // Usage may exceed the capacity: a total of 100 with 120 used leaves 0 available, not -20.
  const totalBytes = Math.max(0, Math.floor(total));
  const usedBytes = Math.max(0, Math.floor(used));
  return {
    ok: true,
    totalBytes,
    usedBytes,
    availableBytes: Math.max(0, totalBytes - usedBytes),
    ...(account && { account }),
  };
}

export function parseDriveUploadUrl(text: string): { serverId: string; uploadId: string } | null {
  const url = URL.parse(text.trim());
  const serverId = url?.pathname.split('/').filter(Boolean).at(-2);
  const uploadId = url?.searchParams.get('uploadId');
  return serverId && uploadId ? { serverId, uploadId } : null;
}

/**
 * The code must not touch another digit, or a longer number that contains it would match.
 */
const SPACE_FULL_DIGITS = new RegExp(`(?<!\\d)${DRIVE_SPACE_FULL_CODE}(?!\\d)`);

/** The drive may put its code for "full" anywhere in an error. */
export function hasSpaceFullCode(value: unknown): boolean {
  // Not recursive, because the nesting may be deeper than the stack.
  const open = [value];
  // The loop also visits items pushed while it runs, so it reaches every level. The value must be
  // free of cycles, as parsed JSON is. Only values are checked, not keys.
  for (const item of open) {
    if (item === DRIVE_SPACE_FULL_CODE || (typeof item === 'string' && SPACE_FULL_DIGITS.test(item))) return true;
    if (typeof item === 'object' && item !== null) for (const child of Object.values(item)) open.push(child);
  }
  return false;
}

export function describeDriveStatusError(status: number, action: 'list' | 'space' | 'entry'): ReadFailure {
  // A single entry may be one that is no longer shared with the user.
  if (status === 401 || (status === 403 && action !== 'entry')) return { error: DRIVE_AUTH_ERROR, authFailed: true };
  // `describe` in the listing code recognizes a missing file by this very text. For the capacity,
  // a 404 is reported as a service error instead.
  if (status === 404 && action !== 'space') return { error: DRIVE_FOLDER_MISSING_ERROR };
  return { error: status === 404 || status >= 500 ? DRIVE_SERVICE_ERROR : `云空间请求失败（HTTP ${status}）` };
}
